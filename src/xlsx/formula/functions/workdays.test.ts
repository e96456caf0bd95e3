import { formulas } from '../../../../test/formulas.ts';

// Friday 2 January 2026 is 46024.
formulas('working days', { A1: 46027, A2: 46029, A4: 'abc', A5: 46026 }, [
  ['NETWORKDAYS(46025,46025)', 0],
  ['NETWORKDAYS(46024,46037)', 10],
  ['NETWORKDAYS(46037,46024,A1:A3)', -8],
  ['NETWORKDAYS(46024,46037,A5)', 10],
  ['NETWORKDAYS(1/0,46037,A1:A4)', '#VALUE!'],
  ['NETWORKDAYS(1,200001)', 142858],
  ['NETWORKDAYS(1,200002)', 'refused: NETWORKDAYS over a very long span'],
  ['NETWORKDAYS.INTL(46024,46037,"1111111")', 0],
  ['NETWORKDAYS.INTL(46024,46037,11)', 12],
  ['NETWORKDAYS.INTL(46024,46037,"000001")', '#VALUE!'],
  ['NETWORKDAYS.INTL(46024,46037,8)', '#NUM!'],
  ['NETWORKDAYS.INTL(46024,46037,1.5)', 'refused: a weekend number that is not whole, which Excel was not asked about'],
  ['WORKDAY(46024,1)', 46027],
  ['WORKDAY(46024,1,A1:A3)', 46028],
  ['WORKDAY(46025,0)', 46025],
  ['WORKDAY(46024,-2.9)', 46022],
  ['WORKDAY.INTL(46024,-2.9)', 46021],
  ['WORKDAY(46024,250,A1:A3)', 46378],
  ['WORKDAY(46378,-250,A1:A3)', 46024],
  ['WORKDAY.INTL(46024,5,"1111111")', '#VALUE!'],
  ['WORKDAY(10,-20)', '#NUM!'],
]);
