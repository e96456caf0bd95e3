/**
 * Steps that need something the program does not have yet, by walk and number, with what each waits for. They are left out
 * and printed at the end of a run; no step is ever changed to pass. Whoever builds the feature takes its lines away.
 */
export const LATER: { readonly [walk: string]: { readonly [step: number]: string } } = {};
