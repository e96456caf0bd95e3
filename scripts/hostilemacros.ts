/**
 * Tries hostile macro projects, and names those that fail or take longest; then the macros that ask very much of a workbook:
 *
 *   node scripts/run.js scripts/hostilemacros.ts 100000 [FIRST]
 */
import { HEAVY_MACROS, runHeavy } from '../test/heavymacros.ts';
import { hostileProject, realProjects, tryProject } from '../test/hostilemacros.ts';

const count = Number(process.argv[2] ?? 1000);
const first = Number(process.argv[3] ?? 0);
/** Milliseconds that one macro may take. */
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
for (const heavy of HEAVY_MACROS) {
  const ms = Math.round(runHeavy(heavy));
  if (ms > LONGEST) failed++;
  console.log(`one that ${heavy.what}: ${ms} ms`);
}
process.exit(failed === 0 ? 0 : 1);
