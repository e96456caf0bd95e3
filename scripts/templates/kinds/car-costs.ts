/** Fuel is reckoned from one full tank to the next: the book begins with a full tank, whose fuel is not in it. */
import type { Ledger } from '../types.ts';

const COSTS = ['Fuel', 'Insurance', 'Tax', 'Service', 'Repairs', 'Tyres', 'Parking and tolls', 'Cleaning', 'Other'];

export const kind: Ledger = {
  shape: 'ledger',
  what: 'Fuel, repairs, insurance and tax of a car, and what every mile or kilometre costs',
  sheet: 'Car costs',
  how: 'Fill the tank and type the odometer’s first reading. Then write down every cost, and the odometer at each filling.',
  top: [
    { name: 'First reading', format: 'whole', value: 41200 },
    {
      name: 'Driven',
      format: 'whole',
      formula: 'IF(OR({First reading}="",COUNT([Lines.Odometer:])=0),0,MAX([Lines.Odometer:])-{First reading})',
    },
    { name: 'Spent', format: 'money', formula: 'SUM([Lines.Amount:])' },
    { name: 'Cost per 100', format: 'money', formula: 'IF({Driven}<=0,"–",{Spent}/{Driven}*100)', main: true },
    { name: 'Fuel per 100', format: 'decimal', formula: 'IF({Driven}<=0,"",SUM([Lines.Fuel:])/{Driven}*100)' },
  ],
  list: {
    columns: [
      { head: 'Date', format: 'date', width: 14 },
      { head: 'Cost', choose: 'By cost.Where it went', width: 20 },
      { head: 'Where and what', width: 32 },
      { head: 'Odometer', format: 'whole', width: 14 },
      { head: 'Fuel', format: 'decimal', width: 14 },
      { head: 'Amount', format: 'money', width: 14 },
    ],
    example: [
      ['2026-03-03', 'Fuel', 'Town garage', 41650, 31.5, 44.73],
      ['2026-03-09', 'Tyres', 'Two in front, fitted', null, null, 168],
      ['2026-03-14', 'Fuel', null, 42200, 38.5, 55.44],
      ['2026-03-20', 'Parking and tolls', 'Station', null, null, 6.5],
    ],
    room: 150,
  },
  beside: {
    name: 'By cost',
    columns: [
      { head: 'Where it went', width: 20, given: true },
      {
        head: 'Spent',
        format: 'money',
        needs: ['Where it went'],
        formula: 'SUMIF([Lines.Cost:],[Where it went],[Lines.Amount:])',
        total: 'sum',
      },
      {
        head: 'Share',
        format: 'percent',
        needs: ['Where it went'],
        formula: 'IF({Spent}=0,"",[Spent]/{Spent})',
        // Less than all of it: a cost has no kind, or its line here went with one at the left.
        total: 'IF({Spent}=0,"",SUM([By cost.Spent:])/{Spent})',
      },
    ],
    example: COSTS.map(cost => [cost]),
    // Some lines more, for one's own.
    room: COSTS.length + 3,
  },
  notes: [
    'Per 100 miles or kilometres, as your odometer counts them. Fuel is in litres or gallons, as your pump sells it.',
  ],
  // 1000 driven; 44.73 + 168 + 55.44 + 6.50 spent; 31.5 + 38.5 filled in.
  results: {
    Driven: 1000,
    Spent: 274.67,
    'Cost per 100': 27.467,
    'Fuel per 100': 7,
    'By cost.Spent@1': 100.17,
  },
};
