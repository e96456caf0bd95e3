import { formulas } from '../../../../test/formulas.ts';

formulas('dates are made and taken apart', { A1: 'x' }, [
  ['DATE(1900,2,29)', 60],
  ['DATE(1900,3,1)', 61],
  ['DATE(1900,1,0)', 0],
  ['YEAR(60)*10000+MONTH(60)*100+DAY(60)', 19000229],
  ['DAY(0)', 0],
  ['DATE(9999,12,31)', 2958465],
  ['DATE(9999,12,32)', '#NUM!'],
  ['DATE(10000,1,1)', '#NUM!'],
  ['DATE(2026,13,1)-DATE(2027,1,1)', 0],
  ['DATE(2026,0,1)-DATE(2025,12,1)', 0],
  ['DATE(126,1,1)', 46023],
  ['TIME(25,0,0)', 0.04166666666666674],
  ['TIME(1,-30,0)', 1 / 48],
  ['TIME(0,0,-1)', '#NUM!'],
  ['TIME(32768,0,0)', '#NUM!'],
  ['HOUR(0.99999999)', 0],
  ['MINUTE(TIME(10,29,59)+0.6/86400)', 30],
  ['SECOND(TIME(10,29,59)+0.6/86400)', 0],
  ['HOUR(2958465.5)', 12],
  ['HOUR(2958466)', '#NUM!'],
  ['YEAR(-1)', '#NUM!'],
  ['YEAR(A1)', '#VALUE!'],
  ['EOMONTH(1,1)', 59],
  ['EDATE(60,0)', 59],
  ['EDATE(0,0)', '#NUM!'],
  ['EDATE(DATE(2024,1,31),1)-DATE(2024,2,29)', 0],
  ['EDATE(46023,-30000)', '#NUM!'],
  ['EDATE(46023,-22600)', '#NUM!'],
]);

formulas('days of the week and weeks', {}, [
  ['WEEKDAY(1)', 1],
  ['WEEKDAY(0)', 7],
  ['WEEKDAY(1,3)', 6],
  ['WEEKDAY(1,4)', '#NUM!'],
  ['WEEKDAY(46023,15)', 7],
  ['WEEKNUM(0)', 0],
  ['WEEKNUM(DATE(2026,1,4))', 2],
  ['WEEKNUM(DATE(2026,1,4),21)', 1],
  ['WEEKNUM(TRUE)', '#VALUE!'],
  ['WEEKDAY(TRUE)', 1],
  ['ISOWEEKNUM(0)', 52],
  ['ISOWEEKNUM(1)', 52],
]);

formulas('what lies between two dates', {}, [
  ['DATEDIF(DATE(2015,1,31),DATE(2015,3,1),"M")', 1],
  ['DATEDIF(DATE(2015,1,31),DATE(2015,3,1),"MD")', -2],
  ['DATEDIF(DATE(2024,2,29),DATE(2026,10,24),"yd")', 238],
  ['DATEDIF(1,2," D")', '#NUM!'],
  ['DATEDIF(2,1,"D")', '#NUM!'],
  ['YEARFRAC(DATE(2023,2,28),DATE(2023,3,31))', 31 / 360],
  ['YEARFRAC(DATE(2023,2,28),DATE(2023,3,31),4)', 32 / 360],
  ['YEARFRAC(DATE(2024,1,1),DATE(2025,1,1),1)', 1],
  ['YEARFRAC(DATE(2024,2,29),DATE(2023,3,1),1)', 365 / 366],
  ['YEARFRAC(DATE(2020,1,1),DATE(2023,7,1),1)', 1277 / (1461 / 4)],
  ['YEARFRAC(1,2,5)', '#NUM!'],
  ['DAYS360(DATE(2023,2,28),DATE(2023,3,31))', 30],
  ['DAYS360(DATE(2023,2,28),DATE(2023,3,31),TRUE)', 32],
  ['DAYS360(59,61)', 3],
  ['DAYS360(60,61)', 1],
  ['DAYS(5,7.9)', -2],
]);

formulas(
  'texts are read as dates and times',
  {},
  [
    ['DATEVALUE("24/10/2026")', 46319],
    ['DATEVALUE("24/10/2026 10:30")', 46319],
    ['TIMEVALUE("24/10/2026 10:30")', 0.4375],
    ['DATEVALUE("24/10/2026 25:00")', 46320],
    ['TIMEVALUE("24/10/2026 25:00")', 0.04166666666424135],
    ['DATEVALUE("24 Oct 2026 10:30")', 46319],
    ['TIMEVALUE("10:61")-TIME(11,1,0)', 0],
    ['DATEVALUE("123")', '#VALUE!'],
    ['DATEVALUE("12%")', '#VALUE!'],
    ['DATEVALUE(46319)', '#VALUE!'],
    ['DATEVALUE("Janu 2000")', "refused: a month's name cut short, which this app does not read yet"],
    ['DATEVALUE("Marching 2000")', '#VALUE!'],
  ],
  { context: { typing: { order: 'dmy' } } },
);

formulas(
  'the 1904 system has days of its own',
  {},
  [
    ['DATE(1900,2,29)', '#NUM!'],
    ['DATE(1904,1,1)', 0],
    ['DATE(1904,1,0)', '#NUM!'],
    ['DATE(9999,12,31)', 2957003],
    ['WEEKDAY(0)', 6],
    ['ISOWEEKNUM(0)', 53],
  ],
  { context: { date1904: true } },
);

const clock = 'whose answer changes with the clock, so no stored value can be checked';
formulas('the day is known, the time of day is not', {}, [
  ['TODAY()', 46188],
  ['NOW()', `refused: NOW, ${clock}`],
]);
