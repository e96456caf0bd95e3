/*
 * Describes a list of suppliers with the terms and contacts of each, and works out what part of
 * the spending goes to each one. The yearly amounts are added up at the top, and each line then
 * divides its own amount by that sum. One changed amount therefore moves the share of every
 * supplier who has one.
 */
import type { Ledger } from '../types.ts';

/**
 * The first share is 2400 ÷ 8000 = 0.3; a total of 0 leaves the cell empty instead of dividing by
 * it. Example rows skip Share, so their ninth value belongs to Notes, the tenth column. Phone and
 * customer numbers are given as text, which keeps the leading 0 and signs such as the stroke in
 * 5520/B.
 */
export const kind: Ledger = {
  shape: 'ledger',
  what: 'Your suppliers: what each sells, how to reach them, on what terms, and what you spend with each',
  sheet: 'Suppliers',
  how: 'One supplier a line. Sort by what you spent before you ask for a better price.',
  top: [
    { name: 'Suppliers', format: 'whole', formula: 'COUNTA([Lines.Supplier:])-1' },
    { name: 'Spent with all of them', format: 'money', formula: 'SUM([Lines.Spent last year:])', main: true },
  ],
  list: {
    columns: [
      { head: 'Supplier', width: 25 },
      { head: 'What we buy there', width: 26 },
      { head: 'Ask for', width: 16 },
      { head: 'Phone', format: 'digits' },
      { head: 'Email', width: 28 },
      { head: 'Our customer number', format: 'digits', width: 24 },
      { head: 'Days to pay', format: 'whole', width: 13 },
      { head: 'Spent last year', format: 'money', width: 16 },
      {
        head: 'Share',
        format: 'percent',
        needs: ['Spent last year'],
        formula: 'IF({Spent with all of them}=0,"",[Spent last year]/{Spent with all of them})',
      },
      { head: 'Notes', width: 30 },
    ],
    example: [
      [
        'Harlow Pottery',
        'Pots and saucers',
        'Jean',
        '01632 960 114',
        'orders@harlow.example',
        'HP-0417',
        30,
        2400,
        null,
      ],
      [
        'Dunn Hardware',
        'Tools, twine, wire',
        'Mr Dunn',
        '01632 960 172',
        'shop@dunn.example',
        '5520/B',
        14,
        1100,
        null,
      ],
      ['Green Lane Peat', 'Compost', 'Aled', '01632 960 150', null, null, 30, 4500, 'Cheaper by the pallet'],
    ],
    room: 60,
  },
  results: { Suppliers: 3, 'Spent with all of them': 8000, 'Lines.Share@1': 0.3 },
};
