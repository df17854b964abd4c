#pragma once

#include "router/Router.h"
#include "support/SamClient.h"

/// A stream between two plain clients of the router.
struct PlainStream {
	explicit PlainStream(const Router& router)
	    : one(router.GetPort(), "STREAM", "one"), two(router.GetPort(), "STREAM", "two"), to(two.Accept()),
	      from(one.Connect(two.destination))
	{
		to.ReadLine();
		to.ReadLine();
		from.ReadLine();
	}

	SamSession one;
	SamSession two;
	SamClient to;
	SamClient from;
};
