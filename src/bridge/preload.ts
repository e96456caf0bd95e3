/**
 * The text a window runs before its page's scripts: a function expression that takes the host's channel and installs the
 * page's end of the bridge over it.
 */

/** What scripts/build.ts calls the bundle of page.ts inside this text. */
const BUNDLE = 'calvoraBridge';

/** `bundle` is the built page.ts. */
export function preloadText(bundle: string, object: 'qor' | 'qorPrint'): string {
  return `channel => {\n${bundle}\n${BUNDLE}.install(${JSON.stringify(object)}, channel);\n}`;
}
