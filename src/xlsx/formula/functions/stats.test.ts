/*
 * Checks averages, extremes, variances and the most common number against exact answers, down to
 * the last digit of a double. Each table brings its own cells, and a text beginning with
 * "refused:" stands for a formula that must be turned down. The last table is worked out as array
 * formulas, where an empty cell can become a value in a list.
 */
import { formulas } from '../../../../test/formulas.ts';

const VARIANCE =
  "refused: a variance of numbers this close together, whose last digits this app has not yet matched to Excel's";

// VAR(57,65,73) and VAR(57,67,73) both fall between the two limits in `variance`; the first is
// answered because both ways of working give 64.
formulas('averages, extremes and variances', { A1: 'x', A2: true, A3: 4, B1: '#N/A', D1: 1 }, [
  ['AVERAGE(0.7,0.1,-0.8)', 0],
  ['AVERAGE(C1:C3)', '#DIV/0!'],
  ['AVERAGEA(A1:A3)', 5 / 3],
  ['MAX(C1:C3)', 0],
  ['MAX(A1:A3)', 4],
  ['MINA(A1:A3)', 0],
  ['MAXA(A1:A2)', 1],
  ['MEDIAN(3,1,2)', 2],
  ['MEDIAN(4,1,2,3)', 2.5],
  ['MEDIAN(C1:C3)', '#NUM!'],
  ['VAR(1,1,2)', 0.3333333333333335],
  ['VAR(5,5,6)', 0.33333333333333337],
  ['VARP(1,1,3)', 0.8888888888888888],
  ['VAR(57,65,73)', 64],
  ['VAR(57,67,73)', VARIANCE],
  ['VAR(4,4,4)', 0],
  ['VAR(0,0,0)', 0],
  ['VAR(D1)', '#DIV/0!'],
  ['STDEV.S(D1)', '#DIV/0!'],
  ['STDEV.P(D1)', 0],
  ['VARP(C1)', '#DIV/0!'],
  ['VAR(1E+200,2)', '#NUM!'],
  ['DEVSQ(1,2,3)', 2],
  ['DEVSQ(C1:C3)', '#NUM!'],
  ['AVEDEV(1,2,6)', 2],
  ['HARMEAN(1,2,4)', 1.7142857142857142],
  ['HARMEAN(C1:C3)', '#N/A'],
  ['HARMEAN(0,1)', '#NUM!'],
  ['GEOMEAN(1,2)', "refused: GEOMEAN, whose last digits this app has not yet matched to Excel's"],
]);

// 3 and 5 both come twice, and 3 is met first. The text "4" is not counted as a number, so 4 comes
// only once.
formulas('the number met most often', { A1: 3, A2: 5, A3: 5, A4: 3, A5: 7 }, [
  ['MODE(A1:A5)', 3],
  ['MODE(4,"4")', '#N/A'],
  ['MODE(A1:A3,)', '#VALUE!'],
  ['MODE((A1:A2,A3:A5))', '#VALUE!'],
]);

const empty =
  'refused: a list with empty cells in it, which Excel may take for 0 or for nothing: a condition such as B2:B9<>"" leaves them out';

// A2 matches but B2 is empty. Taken as 0 it leaves the sum and the maximum at 5, but would move
// the minimum from 5 to 0.
formulas(
  "an empty cell's value in a list is refused where it matters whether it is 0",
  { A1: 'x', A2: 'x', A3: 'y', B1: 5, B3: 7 },
  [
    ['SUM(IF(A1:A3="x",B1:B3))', 5],
    ['MAX(IF(A1:A3="x",B1:B3))', 5],
    ['MIN(IF(A1:A3="x",B1:B3))', empty],
    ['AVERAGE(FILTER(B1:B3,A1:A3="x"))', empty],
    ['MEDIAN(IF(A1:A3="x",B1:B3))', empty],
    ['COUNT(SORT(B1:B3))', empty],
    ['COUNTA(UNIQUE(B1:B3))', empty],
    ['AVERAGE(IF((A1:A3="x")*(B1:B3<>""),B1:B3))', 5],
    ['AVERAGE(B1:B3)+COUNTA(B1:B3)', 8],
  ],
  { array: true },
);
