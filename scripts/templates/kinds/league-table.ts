/**
 * Teams level on points are placed by goal difference, then by goals scored, then by name. Results are the only figures typed;
 * the table at the top puts the teams in order by the places that the list under it works out.
 */
import type { Column, Ledger } from '../types.ts';

/** The heading of the teams that are typed. */
const NAME = 'Teams, in any order';
const TEAMS = ['Ashby Rovers', 'Mill Lane', 'Welby Town', 'Park Rangers'];
const ROOM = 14;

const widthOf = (head: string): number => (head === 'Difference' ? 12 : 9);

const figure = (head: string, formula: string): Column => ({
  head,
  format: 'number',
  width: widthOf(head),
  needs: [NAME],
  formula,
});

const PLAYED = 'ISNUMBER([Results.H:])*ISNUMBER([Results.A:])';

/** Matches of this team that were played and ended so, at home and away. */
const ended = (sign: string): string => {
  const matches = (team: string, own: string, other: string): string =>
    `SUMPRODUCT(([Results.${team}:]=[${NAME}])*${PLAYED}*([Results.${own}:]${sign}[Results.${other}:]))`;
  return `${matches('Home', 'H', 'A')}+${matches('Away', 'A', 'H')}`;
};
const goals = (home: string, away: string): string =>
  `SUMIF([Results.Home:],[${NAME}],[Results.${home}:])+SUMIF([Results.Away:],[${NAME}],[Results.${away}:])`;

const FIGURES = ['Played', 'Won', 'Drawn', 'Lost', 'For', 'Against', 'Difference', 'Points'];
const ordered = (head: string): string => `IFERROR(INDEX([Teams.${head}:],MATCH([Place],[Teams.Place:],0)),"")`;

/** The table looks like the place for the teams. */
const rule = {
  holds: 'FALSE',
  says: 'The table fills itself. Name the teams in the list under it, and type the results at its right.',
};

/** Which teams stand before this one. */
const BEFORE = ['Points', 'Difference', 'For'].reduceRight(
  (level, head) => `(([${head}:]>[${head}])+([${head}:]=[${head}])*${level})`,
  `([${NAME}:]<[${NAME}])`,
);

const unknown = (head: string) => ({
  when: `AND([${head}]<>"",COUNTIF([Teams.${NAME}:],[${head}])=0)`,
  tone: 'bad' as const,
});

export const kind: Ledger = {
  shape: 'ledger',
  what: 'Type the results of a season, football or any other sport, and the teams stand in order',
  sheet: 'League table',
  how: 'Name the teams in the list under the table, then type each result at the right. A team spelled otherwise turns red.',
  top: [
    { name: 'League', value: 'Sunday league' },
    { name: 'Points for a win', format: 'whole', value: 3, given: true },
    { name: 'Points for a draw', format: 'whole', value: 1, given: true },
    { name: 'Matches played', format: 'whole', formula: `SUMPRODUCT(${PLAYED})`, main: true },
  ],
  list: {
    name: 'Table',
    columns: [
      // Above the first stands the heading, which counts as 0.
      { head: 'Place', format: 'whole', width: 9, align: 'center', formula: 'N([Place-])+1', rule },
      { head: 'Team', width: 22, formula: ordered(NAME), rule },
      ...FIGURES.map(
        (head): Column => ({ head, format: 'number', width: widthOf(head), formula: ordered(head), rule }),
      ),
    ],
    example: [],
    room: ROOM,
  },
  after: [
    {
      name: 'Teams',
      columns: [
        {
          head: 'Place',
          format: 'whole',
          width: 9,
          align: 'center',
          needs: [NAME],
          formula: `1+SUMPRODUCT(ISNUMBER([Points:])*${BEFORE})`,
        },
        { head: NAME, width: 22 },
        figure('Played', '[Won]+[Drawn]+[Lost]'),
        figure('Won', ended('>')),
        figure('Drawn', ended('=')),
        figure('Lost', ended('<')),
        figure('For', goals('H', 'A')),
        figure('Against', goals('A', 'H')),
        figure('Difference', '[For]-[Against]'),
        figure('Points', '[Won]*{Points for a win}+[Drawn]*{Points for a draw}'),
      ],
      example: TEAMS.map(team => [team]),
      room: ROOM,
    },
  ],
  beside: {
    name: 'Results',
    columns: [
      { head: 'Date', format: 'date' },
      { head: 'Home', width: 19, marks: [unknown('Home')] },
      { head: 'H', format: 'whole', width: 6, align: 'center' },
      { head: 'A', format: 'whole', width: 6, align: 'center' },
      { head: 'Away', width: 19, marks: [unknown('Away')] },
    ],
    example: [
      ['2026-03-01', 'Ashby Rovers', 2, 1, 'Mill Lane'],
      ['2026-03-01', 'Welby Town', 0, 0, 'Park Rangers'],
      ['2026-03-08', 'Mill Lane', 3, 1, 'Welby Town'],
      ['2026-03-08', 'Park Rangers', 1, 1, 'Ashby Rovers'],
      ['2026-03-15', 'Ashby Rovers', null, null, 'Welby Town'],
    ],
    room: 182,
  },
  turned: true,
  // Ashby won and drew, Mill Lane won one and lost one, Park Rangers drew twice, Welby drew one and lost one.
  results: {
    'Matches played': 4,
    'Table.Team@1': 'Ashby Rovers',
    'Table.Points@1': 4,
    'Table.Team@2': 'Mill Lane',
    'Table.Difference@2': 1,
    'Table.Team@3': 'Park Rangers',
    'Table.Points@3': 2,
    'Table.Team@4': 'Welby Town',
    'Table.Lost@4': 1,
    'Table.Team@5': '',
  },
};
