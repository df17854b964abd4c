find_package(Threads REQUIRED)
find_package(ZLIB REQUIRED)

# The toolkit without windows: what the daemon and the shared rooms use.
find_package(wxWidgets 3.2 REQUIRED COMPONENTS net base)
add_library(wx_console INTERFACE)
target_include_directories(wx_console SYSTEM INTERFACE ${wxWidgets_INCLUDE_DIRS})
target_compile_definitions(wx_console INTERFACE ${wxWidgets_DEFINITIONS} wxUSE_GUI=0)
target_link_libraries(wx_console INTERFACE ${wxWidgets_LIBRARIES})

# The toolkit with windows, for the rooms of orvexgui that show something.
find_package(wxWidgets 3.2 REQUIRED COMPONENTS core)
add_library(wx_window INTERFACE)
target_compile_options(wx_window INTERFACE -UwxUSE_GUI) # takes back what wx_console defines
target_link_libraries(wx_window INTERFACE wx_console ${wxWidgets_LIBRARIES})

find_path(CRYPTOPP_INCLUDE_DIR cryptopp/cryptlib.h REQUIRED)
find_library(CRYPTOPP_LIBRARY cryptopp REQUIRED)
add_library(cryptopp INTERFACE)
target_include_directories(cryptopp SYSTEM INTERFACE ${CRYPTOPP_INCLUDE_DIR})
target_link_libraries(cryptopp INTERFACE ${CRYPTOPP_LIBRARY})

find_path(UTF8PROC_INCLUDE_DIR utf8proc.h REQUIRED)
find_library(UTF8PROC_LIBRARY utf8proc REQUIRED)
add_library(utf8proc INTERFACE)
target_include_directories(utf8proc SYSTEM INTERFACE ${UTF8PROC_INCLUDE_DIR})
target_link_libraries(utf8proc INTERFACE ${UTF8PROC_LIBRARY})
