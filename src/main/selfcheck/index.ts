/**
 * The program checking itself from the command line, in place of a normal start: `--smoke` its pieces without a window,
 * `--ui-smoke` the whole of it in its own window on folders that are thrown away. The exit code is the verdict.
 */
import { programFacts } from '../../desktop/places.ts';
import { APPLICATION } from './corpus.ts';

/** Answers the exit code. `--smoke` wins when both are asked for. */
export async function checkItself(argv: readonly string[]): Promise<number> {
  try {
    if (argv.includes('--smoke')) {
      const { run } = await import('./startup.ts');
      return await run(programFacts(APPLICATION).version);
    }
    const [{ run }, { createContext }] = await Promise.all([import('./driver.ts'), import('./context.ts')]);
    return await run(createContext(), argv);
  } catch (error) {
    console.error(`FAIL  the live checks could not start: ${error instanceof Error ? error.stack : error}`);
    return 1;
  }
}
