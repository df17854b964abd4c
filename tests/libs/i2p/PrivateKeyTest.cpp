/*
 * Checks that CanSign finds out whether the secret in a private key belongs to the destination in
 * front of it. True has two meanings: the secret fits, or the key is of a kind that isn't judged
 * here and is left to the router.
 */
#include "libs/i2p/PrivateKey.h"

#include <gtest/gtest.h>

#include "router/Keys.h"

namespace {

/// Made by a real router.
const std::string REAL_KEY =
    "Xf8jM5A5iFsQdqEr-wrYU1HXBltxOFl6xD7b~0j456CsM6DLLi8qjN8KExYF6Xn~zIyJEvHa5DYhUb6LXKdhH4x8UVLp"
    "bqtBkdT0Ww8gjz8dxGhlNYunZRUPkZRmAAErHyYFfKk0DMyrxcZnGk6pwQOtQibVPd5Y4LJWLCkY~knXHex2klWabCyX"
    "RRl0IACVPAt725~BF385JfG2cqE~cf2KDBIKB8lALUo2Y8OGIo2sLOHup4Xl4ywgTgtTZqboPKu~FKeN2LTtvZrvv~Uv"
    "jZ7BfN~i5btAokDxflaY-pRr0oW5NaptB3te1pNkfwynjKRzv4YH5Nn3twyxQIem0wmInbKuljWacdashkyORArgCfZ5"
    "9vGW9s8uQApygPPwdUfDd3q~yangXpSg8UWOvapWHgA9MrDH89MUVjQqK0SCuZDwxzbVD-d7YPN70y32QqvHpfqeveLM"
    "62Q5Ydzb0nMe0AEg-p1LpDnCO3vutlKIZ2qs2G33lbynBWLbtEE6AAAAIwI0X-nnYKesusvfz6hMI~2bR-VWxibqISGW"
    "rynhi9BPHxkgpalQU5maucC3HcP~oxImR1U4LxCvh4gB4IMW~jYU1uMCLp3YZ2Aj07boduUVPihQfam03-BayMRP75rX"
    "-vU5Bt3Q91KCuR0xkdCJpuxWjdVR1LN~ptJ9sMrTHcwbomI5L7gXJ3QR~VaDHty~7EXjNsm4H90ZV~pt7PH6bx6117eZ"
    "sBp9EejGAE-AtLQ-f~RRW4SLZK~t4~IkU9CU73HPBeqCKZZ26UmLpODIp3F0vXKggbnA-tHOIsjjdWFCmxZtTKyj15QG"
    "AkFF~W5tti6GhEZjB6YpRkxtj0pE9FogHCY9cFtZHXKUcrah2HK2Suj1";

} // namespace

TEST(PrivateKey, SignsOnlyWithTheSecretOfItsDestination)
{
	EXPECT_TRUE(private_key::CanSign(REAL_KEY));
	EXPECT_TRUE(private_key::CanSign(MakeKeys().privateKey));
	// Character 400 lies in the destination, the last one in the secret, so a change on either
	// side has to be noticed.
	for (const std::size_t damage : {std::size_t{400}, REAL_KEY.size() - 1}) {
		std::string key = REAL_KEY;
		// Q becomes R and everything else becomes Q, so the character surely changes and the text
		// stays valid base64.
		key[damage] = key[damage] == 'Q' ? 'R' : 'Q';
		EXPECT_FALSE(private_key::CanSign(key)) << damage;
	}
}

TEST(PrivateKey, OfAnotherKindIsLeftToTheRouter)
{
	// Nothing at all, four characters too many, and a character outside the base64 alphabet at the
	// right length.
	for (const std::string& key : {std::string(), REAL_KEY + "AAAA", std::string("?") + REAL_KEY.substr(1)}) {
		EXPECT_TRUE(private_key::CanSign(key));
	}
}
