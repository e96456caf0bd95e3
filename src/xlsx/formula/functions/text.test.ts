/*
 * Checks the text functions through whole formulas. Each table gives `formulas` a name, the cells
 * its formulas may read, and pairs of a formula and its expected answer. Answers that begin with
 * "refused:" stand for formulas that are turned down rather than worked out, and repeat the
 * message thrown in text.ts, so a change of wording there has to be made here too.
 */
import { formulas } from '../../../../test/formulas.ts';

const EMOJI = 'refused: counting characters in text with an emoji or a character like one';
const TOO_LONG = 'refused: a text longer than a cell holds';

// A1 is three UTF-16 units but two characters. LEN and LEFT step over whole characters, RIGHT and
// MID refuse; a negative count is still #VALUE!, since it is tested first. One third is written
// with 15 digits after "0.", hence 17.
formulas('measured and cut', { A1: '😀a' }, [
  ['LEN(A1)', 2],
  ['LEN("")', 0],
  ['LEFT(A1)', '😀'],
  ['LEFT("abc")', 'a'],
  ['LEFT("abc",-1)', '#VALUE!'],
  ['LEFT("abc",)', 'a'],
  ['RIGHT(A1)', EMOJI],
  ['RIGHT(A1,-1)', '#VALUE!'],
  ['RIGHT("abc",0.5)', ''],
  ['RIGHT("abc",5)', 'abc'],
  ['MID("abc",0.5,1)', '#VALUE!'],
  ['MID("abc",2,5)', 'bc'],
  ['MID("abc",9,5)', ''],
  ['MID(A1,1,1)', EMOJI],
  ['LEN(1/3)', 17],
]);

// The second "aa" in "aaa" begins at the second letter, inside the first, which gives "ab". The
// "$&" row makes sure new text is put in literally and not read as a replacement pattern.
formulas('changed', { A1: 'a\x7f\x07\nb' }, [
  ['UPPER("straße")', 'STRAßE'],
  ['LOWER("ÀB")', 'àb'],
  ['PROPER("o\'neil 2nd")', "O'Neil 2Nd"],
  ['TRIM("  a   b  ")', 'a b'],
  ['CLEAN(A1)', 'a\x7fb'],
  ['SUBSTITUTE("aaa","a","b")', 'bbb'],
  ['SUBSTITUTE("aaa","aa","b",2)', 'ab'],
  ['SUBSTITUTE("aaa","x","b")', 'aaa'],
  ['SUBSTITUTE("aaa","","b")', 'aaa'],
  ['SUBSTITUTE("aaa","a","b",0)', '#VALUE!'],
  ['SUBSTITUTE("aaa","a","b",9)', 'aaa'],
  ['SUBSTITUTE("a.a",".","$&")', 'a$&a'],
  ['SUBSTITUTE(REPT("a",20000),"a","bb")', TOO_LONG],
  ['REPLACE("abcdef",2,3,"X")', 'aXef'],
  ['REPLACE("abc",9,1,"X")', 'abcX'],
  ['REPLACE("abc",0,1,"X")', '#VALUE!'],
  ['REPLACE(REPT("a",32767),1,0,"b")', TOO_LONG],
  ['LEN(REPT("ab",16383))', 32766],
  ['REPT("ab",16384)', '#VALUE!'],
  ['REPT("",1000000)', ''],
  ['REPT("a",-1)', '#VALUE!'],
]);

// Empty text is found where the search starts, even one past the end: 4 in "abc", but not 5.
formulas('found', { A1: '😀a' }, [
  ['FIND("","abc")', 1],
  ['FIND("","abc",4)', 4],
  ['FIND("","abc",5)', '#VALUE!'],
  ['FIND("c","abc",4)', '#VALUE!'],
  ['FIND("B","abc")', '#VALUE!'],
  ['FIND("a",A1)', EMOJI],
  ['SEARCH("B","abc")', 2],
  ['SEARCH("","")', '#VALUE!'],
  ['SEARCH("a?c","xabc")', 2],
  ['SEARCH("~*","a*b")', 2],
  ['SEARCH("é","CAFÉ")', 4],
  ['SEARCH("ae","æ")', '#VALUE!'],
  ['EXACT("a","A")', false],
]);

// 55296 is the first surrogate and 1114112 is one past the last Unicode number, so they fail
// differently.
formulas('characters and their numbers', { A1: '😀' }, [
  ['CHAR(128)', '€'],
  ['CHAR(159)', 'Ÿ'],
  ['CHAR(129)', '\x81'],
  ['CHAR(65.9)', 'A'],
  ['CHAR(256)', '#VALUE!'],
  ['CHAR(0)', '#VALUE!'],
  ['CODE("€")', 128],
  ['CODE("Ā")', 63],
  ['CODE("ÿ")', 255],
  ['CODE("")', '#VALUE!'],
  ['UNICHAR(55296)', '#N/A'],
  ['UNICHAR(1114112)', '#VALUE!'],
  ['UNICHAR(128512)', '😀'],
  ['UNICODE(A1)', 128512],
]);

// A2 is empty, which tells skipping from not skipping. Over A1:A32000 there are 31999 dashes and
// two letters, so 32001.
formulas('joined and read', { A1: 'a', A3: 'c', B1: '#REF!' }, [
  ['VALUE("3")', 3],
  ['VALUE(TRUE)', '#VALUE!'],
  ['VALUE(C1)', 0],
  ['T(5)', ''],
  ['T(B1)', '#REF!'],
  ['CONCATENATE("a",,1)', 'a1'],
  ['CONCAT(A1:B3)', '#REF!'],
  ['CONCAT(A1:A3,{1,TRUE})', 'ac1TRUE'],
  ['TEXTJOIN("-",TRUE,A1:A3)', 'a-c'],
  ['TEXTJOIN("-",FALSE,A1:A3)', 'a--c'],
  ['TEXTJOIN("-",,A1:A3)', 'a-c'],
  ['TEXTJOIN("-",TRUE,C1:C3)', ''],
  ['TEXTJOIN("-",TRUE,A:A,C:C,"z")', 'a-c-z'],
  ['TEXTJOIN("-",FALSE,A:A)', '#VALUE!'],
  ['LEN(TEXTJOIN("-",FALSE,A1:A32000))', 32001],
  ['TEXTJOIN("-",FALSE,{1,2;1,2},"z")', '1-2-1-2-z'],
  ['CONCATENATE(REPT("a",32767),"b")', '#VALUE!'],
  ['LEN(TEXTJOIN("",TRUE,REPT("a",32767)))', 32767],
]);

// Negative places round left of the point: -25 to tens is -2.5 tens, which goes away from zero to
// -30.
formulas('numbers written as text', {}, [
  ['TEXT(1234.567,"#,##0.00")', '1,234.57'],
  ['TEXT("12","0.0")', '12.0'],
  ['TEXT("abc","0")', 'abc'],
  ['TEXT(TRUE,"0")', 'TRUE'],
  ['TEXT(,"0.0")', '0.0'],
  ['TEXT(0.5,"")', '0.5'],
  ['TEXT(1,"0."&REPT("0",254))', '#VALUE!'],
  ['FIXED(1234.567)', '1,234.57'],
  ['FIXED(1234.567,1,TRUE)', '1234.6'],
  ['FIXED(1234.567,-2)', '1,200'],
  ['FIXED(-25,-1)', '-30'],
  ['FIXED(1,128)', '#VALUE!'],
  ['FIXED(1,-400)', '0'],
  ['FIXED(1E+300)', '#VALUE!'],
  ['DOLLAR(1)', "refused: DOLLAR, which is written in this computer's money format"],
]);

/**
 * The language matters just where a month or day is spelled out, so the German tag before 0.0
 * passes.
 */
const foreign = 'refused: a month or a day written in another language';
formulas('a month or a day is written in English or not at all', {}, [
  ['TEXT(45000,"[$-409]dddd")', 'Wednesday'],
  ['TEXT(45000,"[$-en-GB]mmm")', 'Mar'],
  ['TEXT(45000,"[$-40C]mmm")', foreign],
  ['TEXT(45000,"[$-fr-FR]dddd")', foreign],
  ['TEXT(45000,"[$-407]0.0")', '45000.0'],
]);
