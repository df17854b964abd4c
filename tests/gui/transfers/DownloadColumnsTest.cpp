#include "gui/transfers/DownloadColumns.h"

#include <gtest/gtest.h>

#include "gui/mirror/PartFile.h"

TEST(DownloadColumns, ADownloadHasNoNumberBeforeItsFilesAreMade)
{
	const CListColumn<CPartFile> number = GetDownloadColumns().front();
	CPartFile file;
	EXPECT_EQ(number.text(file), "");
	file.partMetNumber = 7;
	EXPECT_EQ(number.text(file), "007");
}
