import type { OperationName } from '../../bridge/operations.ts';
import type { Qor } from '../../bridge/page.ts';

/** The main process, as far as this version answers. */
export const qor = (globalThis as unknown as { readonly qor: Qor }).qor;

/** Whether the main process answers an operation: what nobody answers is not asked and not shown. */
export const answers = (name: OperationName): boolean => name in qor;
