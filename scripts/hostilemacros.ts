/**
 * Tries hostile macro projects, and names those that fail or take longest:
 *
 *   node scripts/run.js scripts/hostilemacros.ts 100000 [FIRST]
 */
import { hostileProject, realProjects, tryProject } from '../test/hostilemacros.ts';

const count = Number(process.argv[2] ?? 1000);
const first = Number(process.argv[3] ?? 0);
/** Milliseconds that the worst project may take on a quiet machine. */
const LONGEST = 10_000;

const real = realProjects();
let [failed, macros, ran, slowest, slowestOne] = [0, 0, 0, 0, first];
for (let seed = first; seed < first + count; seed++) {
  try {
    const tried = tryProject(hostileProject(seed, real));
    macros += tried.macros;
    ran += tried.ran;
    if (tried.ms > slowest) [slowest, slowestOne] = [tried.ms, seed];
    if (tried.ms > LONGEST) throw new Error(`it took ${Math.round(tried.ms)} ms`);
  } catch (error) {
    failed++;
    console.log(`${seed}: ${error instanceof Error ? (error.stack ?? error.message).slice(0, 600) : String(error)}`);
  }
}
console.log(
  `${count} projects (${real.length} real ones damaged): ${macros} macros tried, ${ran} ran, ${failed} projects failed; ` +
    `the slowest was ${slowestOne} with ${Math.round(slowest)} ms`,
);
process.exit(failed === 0 ? 0 : 1);
