#pragma once

/// The controls of the messages page, and the commands of its menus.
enum {
	IDW_FRIENDS = 10033,
	IDW_CHATS,
	IDW_MESSAGE,
	IDW_SEND_MESSAGE,
	IDW_CLOSE_CHAT,
};

enum {
	IDM_FRIEND_MESSAGE = 6000,
	IDM_FRIEND_DETAILS,
	IDM_FRIEND_ADD,
	IDM_FRIEND_REMOVE,
	IDM_FRIEND_VIEW_FILES,
	IDM_FRIEND_SLOT,
};
