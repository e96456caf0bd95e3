/*
 * Describes a week of meals as a grid, with a shopping list under it and figures at the top that
 * count and add up both. The two parts are not linked: a planned meal puts nothing on the shopping
 * list, which is typed by hand.
 */
import type { Planner } from '../types.ts';

/**
 * `COUNTA` takes in the headings of the days along with the meals, so they are subtracted: 14
 * filled cells − 7 = 7 meals.
 */
const DAYS = 7;

/**
 * Still to buy takes 1 off for the heading and 1 for each Yes: 4 − 1 − 1 = 2, so an empty “Got it”
 * counts as not bought. The cost covers bought things too.
 */
export const kind: Planner = {
  shape: 'planner',
  what: 'The menu of the week, day by day, with the shopping list under it',
  sheet: 'Meals',
  how: 'Plan the week’s meals, then write down what is missing for them.',
  top: [
    { name: 'Meals planned', format: 'whole', formula: `COUNTA([Lines.Monday:Sunday])-${DAYS}` },
    {
      name: 'Still to buy',
      format: 'whole',
      formula: 'COUNTA([Shopping.To buy:])-1-COUNTIF([Shopping.Got it:],"Yes")',
    },
    { name: 'Shopping comes to', format: 'money', formula: 'SUM([Shopping.Price:])', main: true },
  ],
  list: {
    before: [{ head: 'Meal', width: 22, given: true }],
    day: { width: 17, align: 'left' },
    example: [
      ['Breakfast', 'Porridge', null, null, null, null, 'Pancakes', null],
      ['Lunch', 'Soup', 'Sandwiches', null, null, null, null, null],
      ['Dinner', 'Pasta bake', 'Curry', null, null, null, null, 'Roast'],
      ['Snacks and packed lunches', null, null, null, null, null, null, null],
    ],
    room: 5,
    tall: 48,
  },
  after: [
    {
      name: 'Shopping',
      columns: [
        { head: 'To buy', width: 22 },
        { head: 'How much', width: 17 },
        { head: 'Where', width: 17 },
        { head: 'Price', format: 'money', width: 17 },
        { head: 'Got it', states: { Yes: 'good', No: 'plain' }, width: 17 },
      ],
      example: [
        ['Oats', '1 kg', 'Market', 1.9, 'Yes'],
        ['Red lentils', '500 g', 'Market', 1.45, null],
        ['Chicken', 'one', 'Butcher', 7.25, null],
      ],
      room: 18,
    },
  ],
  results: { 'Meals planned': 7, 'Still to buy': 2, 'Shopping comes to': 10.6 },
};
