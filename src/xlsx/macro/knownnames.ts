/**
 * Names that mean something in Excel and VBA without being declared. Those that are not run here must not be taken for a
 * variable of the macro's own.
 */

/** Functions and the like that are not run, and why. */
export const NOT_RUN: ReadonlyMap<string, string> = new Map([
  ['msgbox', 'it shows a box and waits'],
  ['inputbox', 'it asks in a box and waits'],
  ['shell', 'it starts another program'],
  ['createobject', "it starts another program's objects"],
  ['getobject', 'it reaches another program'],
  ['kill', 'it deletes a file'],
  ['dir', "it looks at the computer's files"],
  ['filecopy', 'it copies a file'],
  ['mkdir', 'it makes a folder'],
  ['environ', "it reads the computer's settings"],
  ['sendkeys', 'it presses keys in other programs'],
  ['now', 'its answer is the moment it runs'],
  ['date', 'its answer is the day it runs'],
  ['time', 'its answer is the moment it runs'],
  ['timer', 'its answer is the moment it runs'],
  ['rnd', 'its answer is by chance'],
  ['format', 'it is not built here yet'],
  ['cdate', 'dates are not built here yet'],
  ['dateserial', 'dates are not built here yet'],
  ['array', 'arrays are not built here yet'],
  ['split', 'arrays are not built here yet'],
  ['join', 'arrays are not built here yet'],
  ['ubound', 'arrays are not built here yet'],
  ['lbound', 'arrays are not built here yet'],
  ['iserror', 'error values are not built here yet'],
  ['cverr', 'error values are not built here yet'],
  ['evaluate', 'it is not built here yet'],
  ['doevents', 'it is not built here yet'],
  ['rmdir', 'it deletes a folder'],
  ['chdir', 'it changes the computer’s folder'],
  ['appactivate', 'it reaches another program'],
  ['beep', 'it makes a sound'],
  ['savesetting', 'it writes to the computer’s settings'],
  ['getsetting', 'it reads the computer’s settings'],
  ['deletesetting', 'it changes the computer’s settings'],
  ['curdir', 'it looks at the computer’s folders'],
  ['filelen', 'it looks at the computer’s files'],
  ['filedatetime', 'it looks at the computer’s files'],
  ['getattr', 'it looks at the computer’s files'],
  ['setattr', 'it changes the computer’s files'],
  ['callbyname', 'it is not built here yet'],
]);

/** Members of Excel's own that need no object before them. */
const EXCEL =
  'activechart activedialog activemenubar activeprinter activewindow addins assistant calculate charts commandbars ' +
  'creator ddeappreturncode ddeexecute ddeinitiate ddepoke dderequest ddeterminate dialogsheets excel ' +
  'excel4intlmacrosheets excel4macrosheets executeexcel4macro intersect menubars modules names parent run ' +
  'shortcutmenus toolbars union windows workbooks worksheetfunction';

/** VBA's library and its own words, but for what stands in the other lists. */
const VBA =
  'ascb ascw atn calendar cbyte ccur cdec chrb chrw clnglng clngptr choose chdrive collection command cos csng cvar ' +
  'cvdate datediff dateadd datepart datevalue day ddb debug eof erl err error exp fileattr filter formatcurrency ' +
  'formatdatetime formatnumber formatpercent freefile fv getallsettings global hex hour imestatus input inputb instrb ' +
  'instrrev ipmt irr isarray isdate ismissing isnull isobject lcase leftb lenb loc lof log me midb minute mirr month ' +
  'monthname nper npv null objptr oct partition pmt ppmt pv qbcolor randomize rate reset rgb rightb second seek sgn ' +
  'sin sln spc str strcomp strconv string strptr switch syd tab tan timeserial timevalue typename userforms varptr ' +
  'vartype vba weekday weekdayname year width';

const LIBRARIES: ReadonlySet<string> = new Set(`${EXCEL} ${VBA}`.split(' '));

/** Whether Excel or VBA has a member, a function or a constant of this name; `key` is in lower case without "$". */
export const isLibraryName = (key: string): boolean => LIBRARIES.has(key);

/** Names that begin as the libraries' constants do. */
export const isConstantName = (key: string): boolean => /^(?:xl|vb|mso)[a-z0-9]/.test(key);
