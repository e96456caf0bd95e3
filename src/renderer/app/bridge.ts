import type { Qor } from '../../bridge/page.ts';

/** The main process. */
export const qor = (globalThis as unknown as { readonly qor: Qor }).qor;
