/**
 * What is fixed when the program is built, and never fetched. While either of the two is empty the build asks for no updates
 * and opens no connection.
 */

/** The root of trust for everything the program ever installs: the maker's Ed25519 key as PEM text. */
export const UPDATE_PUBLIC_KEY = '';

/** The update server's address: "https://" and a name. */
export const UPDATE_HOST = '';
