#pragma once

#include <wx/string.h>

/// Root of the exceptions for failed reads and writes, malformed input and misuse.
/// Not a standard exception: a handler for those catches none of the family.
class CVarkException {
public:
	CVarkException(const wxString& type, const wxString& description) : m_what(type + ": " + description) {}
	virtual ~CVarkException() = default;

	[[nodiscard]] virtual const wxString& what() const noexcept { return m_what; }

private:
	wxString m_what;
};

/// Typed reading or writing failed.
class CSafeIOException : public CVarkException {
public:
	CSafeIOException(const wxString& type, const wxString& description)
	    : CVarkException("SafeIO::" + type, description)
	{
	}
};

/// A read ran past the end of the data.
class CEOFException : public CSafeIOException {
public:
	explicit CEOFException(const wxString& description) : CSafeIOException("EOF", description) {}
};

/// The operating system refused a read, a write, a length query or a re-open.
class CIOFailureException : public CSafeIOException {
public:
	explicit CIOFailureException(const wxString& description) : CSafeIOException("IOFailure", description) {}
	CIOFailureException(const wxString& type, const wxString& description)
	    : CSafeIOException("IOFailure::" + type, description)
	{
	}
};

/// The operating system refused a seek or a position query.
class CSeekFailureException : public CIOFailureException {
public:
	explicit CSeekFailureException(const wxString& description)
	    : CIOFailureException("SeekFailure", description)
	{
	}
};

/// The bytes were read but do not form a valid record.
class CInvalidPacket : public CVarkException {
public:
	explicit CInvalidPacket(const wxString& description) : CVarkException("CInvalidPacket", description) {}
};

/// Our own code asked for something it must not ask for. Only a base.
class CRunTimeException : public CVarkException {
public:
	CRunTimeException(const wxString& type, const wxString& description)
	    : CVarkException("CRunTimeException::" + type, description)
	{
	}
};

class CInvalidStateEx : public CRunTimeException {
public:
	explicit CInvalidStateEx(const wxString& description)
	    : CRunTimeException("CInvalidStateException", description)
	{
	}
};

class CInvalidParamsEx : public CRunTimeException {
public:
	explicit CInvalidParamsEx(const wxString& description)
	    : CRunTimeException("CInvalidArgsException", description)
	{
	}
};

/// Reports a broken precondition to the assertion handler, then throws.
#define VARK_REQUIRE(condition, Exception, description)                                                      \
	do {                                                                                                     \
		if (!(condition)) {                                                                                  \
			wxOnAssert(__FILE__, __LINE__, __func__, "((" #condition "))", description);                     \
			throw Exception(description);                                                                    \
		}                                                                                                    \
	} while (false)
