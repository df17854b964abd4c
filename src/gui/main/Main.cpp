#include <wx/app.h>

#include "gui/window/TarvoDlg.h"

int main()
{
	return 0;
}
