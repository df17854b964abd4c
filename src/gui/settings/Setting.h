#pragma once

#include <concepts>
#include <functional>
#include <type_traits>
#include <utility>
#include <vector>

#include <wx/valgen.h>

#include "libs/common/Path.h"

/// What the settings of a page have in common, whatever their controls.
class CSettingBase : public wxValidator {
public:
	explicit CSettingBase(const void* setting) : m_setting(setting) {}

	/// The variable, by which others know it.
	[[nodiscard]] const void* GetSetting() const { return m_setting; }
	/// Whether the user has changed it since it was last shown.
	[[nodiscard]] bool HasChanged() const { return m_hasChanged; }
	/// Undoes what the control has changed since then, when that may be before OK.
	virtual void TakeBack() {}

	bool Validate(wxWindow* /*parent*/) override { return true; }

protected:
	bool m_hasChanged = false;

private:
	const void* m_setting;
};

/// A setting that a control shows. On OK only what the user has changed goes back to it: a control may be
/// unable to show what is stored, and somebody else may have changed it meanwhile.
template <typename T>
class CSetting : public CSettingBase {
public:
	explicit CSetting(T& setting) : CSettingBase(&setting), m_variable(setting) {}

	[[nodiscard]] wxObject* Clone() const override { return new CSetting(*this); }

	bool TransferToWindow() override
	{
		m_hasChanged = false;
		m_stored = m_variable;
		m_shown = ToForm(m_stored);
		return Fill(m_shown) && Read(m_shown); // what the control has made of it
	}

	bool TransferFromWindow() override
	{
		Form form{};
		if (!Read(form)) {
			return false;
		}
		if (form != m_shown) {
			m_variable = FromForm(form);
			m_hasChanged = true;
		} else {
			TakeBack();
		}
		return true;
	}

	void TakeBack() override
	{
		if (std::exchange(m_hasChanged, false)) {
			m_variable = m_stored;
		}
	}

protected:
	/// What controls take.
	using Form =
	    std::conditional_t<std::same_as<T, bool>, bool, std::conditional_t<std::integral<T>, int, wxString>>;

	[[nodiscard]] virtual T FromForm(const Form& form) const { return static_cast<T>(form); }
	// To and from the control.
	virtual bool Fill(Form& form) { return Transfer(&wxGenericValidator::TransferToWindow, form); }
	virtual bool Read(Form& form) { return Transfer(&wxGenericValidator::TransferFromWindow, form); }

private:
	static Form ToForm(const T& value)
	{
		if constexpr (std::same_as<T, CPath>) {
			return value.GetRaw();
		} else {
			return static_cast<Form>(value);
		}
	}

	bool Transfer(bool (wxGenericValidator::*transfer)(), Form& form)
	{
		wxGenericValidator control(&form);
		control.SetWindow(GetWindow());
		return (control.*transfer)();
	}

	T& m_variable;
	T m_stored{};
	Form m_shown{}; ///< by the control
};

/// A password, of which only the digest is stored.
class CPasswordSetting : public CSetting<wxString> {
public:
	using CSetting::CSetting;
	[[nodiscard]] wxObject* Clone() const override { return new CPasswordSetting(*this); }

protected:
	[[nodiscard]] wxString FromForm(const wxString& password) const override;
};

/// One of several texts, each with a name for the user. What is stored is always among them.
class CChoiceSetting : public CSetting<wxString> {
public:
	struct Option {
		wxString value;
		wxString name;
	};
	using GetOptions = std::function<std::vector<Option>()>;

	/// @param getOptions is asked each time that the control is filled
	CChoiceSetting(wxString& setting, GetOptions getOptions)
	    : CSetting(setting), m_getOptions(std::move(getOptions))
	{
	}

	[[nodiscard]] wxObject* Clone() const override { return new CChoiceSetting(*this); }

private:
	bool Fill(wxString& stored) override;
	bool Read(wxString& chosen) override;

	GetOptions m_getOptions;
	std::vector<Option> m_options;
};

/// Has the function look at each setting that is shown in the window or below it.
void ForEachSetting(
    const wxWindow& window, const std::function<void(const wxWindow& control, CSettingBase&)>& look);
