/*
 * Checks the rules that decide which calls may run outside the sandbox: process lists, the log of
 * a Mac, core utilities, and whether a program belongs to the system. Most tests are tables from a
 * command line to the expected answer, where an empty text means accepted and anything else is the
 * part that was refused. The helpers split a line into words, run a classifier and shorten its
 * verdict to that form. Each table is compared as one object, so a failure shows all the lines
 * that differ at once.
 */
import { expect, test } from 'vitest'
import { classifyUnsandboxed } from './core-utility-calls.ts'
import { classifyLog, refusedOption } from './log.ts'
import { classifyProcessList, type ProcessLister } from './process-lists.ts'
import { readLinuxPs } from './ps.ts'
import { systemOwned } from './system-owned.ts'
import type { Verdict } from './verdict.ts'

/**
 * Splitting an empty text would give one empty word, but a call without arguments has none. Quotes
 * aren't understood, so an argument with a space can't be written in these tables.
 */
const words = (line: string) => (line ? line.split(' ') : [])
/** "" if the call is accepted, otherwise the refused part. */
const pieceOf = (verdict: Verdict) =>
  verdict.allowed ? '' : (/^\w+: (.*?)(?: keeps this call in the sandbox.*)?$/s.exec(verdict.reason)?.[1] ?? '')

// Process lists may be shown, but not the environment of the processes. On Linux `axe` is
// therefore refused, where `e` without a dash asks for it, while in `-auxe` it is accepted. A word
// after an option that takes a value is read as that value, so `-u e` passes, but one that starts
// with a dash is refused, as in `-u -E`. `top` has to end by itself: on Linux it needs both `-b`
// and a count, so `-bn1` passes and `-n1`, `-b` and `-bn0` count as interactive; on a Mac it needs
// `-l` with a number other than zero.
test.each<[ProcessLister, NodeJS.Platform, Record<string, string>]>([
  [
    'ps',
    'darwin',
    {
      '': '',
      aux: '',
      'aux -p 12': '',
      'aux ww': '`ww`',
      auxe: '`e`',
      'aux -e': '`-e`',
      '-ef': '',
      '-axo pid,comm=NAME,%cpu': '',
      '-axE': '`-E`',
      '-o': '`-o` without its value',
      '-o pid,env': 'the column `env`',
      '--': '`--`',
      '-ef -': '`-`',
      '-p 12;id': '`12;id`',
      '-u -E': '`-E`',
      '-u helen': '',
    },
  ],
  [
    'ps',
    'linux',
    {
      '-ef': '',
      '-eo pid,args:200,etime --sort=-%mem': '',
      '-eo pid,tid,class,rtprio,ni,pri,psr,pcpu,stat,wchan:14,comm': '',
      aux: '',
      'ax k -pid': '',
      'ax o pid': '',
      'ax opid': '`opid`',
      'axo pid': '',
      'u 1234': '',
      axe: '`e`',
      '-auxe': '',
      '-u e': '',
      '-u -e': '`-e`',
      '-C sleep': '',
      '-o pid=x,environ': 'the column `environ`',
      '-o %a': 'the column `%a`',
      '--': '`--`',
      '-ef -': '`-`',
      '--format=pid --pid 1': '',
      '--form=pid': '`--form=pid`',
      '--forest=yes': '`--forest=yes`',
      '--pid': '`--pid` without its value',
      '-N /tmp/names': '`/`',
      '-n /tmp/names': '`-n`',
    },
  ],
  [
    'top',
    'darwin',
    {
      '-l 1': '',
      '-l1 -n 5 -stats pid,cpu -o cpu': '',
      '': 'interactive mode',
      '-l 0': 'interactive mode',
      '-l 01': 'interactive mode',
      '-l': '`-l` without its value',
      '-pid': '`-pid` without its value',
      '-l 1 -ab': '`-ab`',
      '-l 1 x': '`x`',
    },
  ],
  [
    'top',
    'linux',
    {
      '-bn1': '',
      '-b -n 2 -w 200 -o %MEM': '',
      '-b -w -n1': '',
      '-n1': 'interactive mode',
      '-b': 'interactive mode',
      '-bn0': 'interactive mode',
      '-bn': '`-n` without its value',
      '-bn1 -A': '`-A`',
      '-bn1 --secure-mode': '`--secure-mode`',
      '-bn1 -w wide': '`wide`',
      '-bn1 -o ENVIRON': '`-o ENVIRON`',
      '-bn1 -oenviron': '`-o environ`',
      '-bn1 -d 1oENVIRON': '`-d 1oENVIRON`',
      '-bn1 -u root -p 1,2': '',
    },
  ],
  [
    'tasklist',
    'win32',
    {
      '/V /FO csv /nh': '',
      '/m': '',
      '/m /svc': '',
      '-fi STATUS': '',
      '/fi': '`/fi` without its value',
      '/fo xml': 'the format `xml`',
      '/s server': '`/s`',
      '/u me': '`/u`',
      'x.exe': '`x.exe`',
    },
  ],
  ['tasklist', 'linux', { '/v': 'not available here.' }],
  ['ps', 'win32', { aux: 'not available here.' }],
])('%s on %s only lists processes', (name, platform, calls) => {
  // The refused part is compared and not just the refusal, so a call that is turned down for the
  // wrong reason fails too.
  const read = Object.keys(calls).map((line) => [line, pieceOf(classifyProcessList(name, words(line), platform))])
  expect(Object.fromEntries(read)).toEqual(calls)
})

test('a ps command is rewritten so that no ps can take it for a request for the environment, and returns the same', () => {
  // `-e` becomes `-A`, which selects the same processes but can't be mistaken for the `e` that
  // shows the environment. Values are separated from their letters, so `-oetime` becomes `-o
  // etime` and no letter of a value can be read as an option. Sort keys move into `--sort=`, and
  // `-N` is written out as `--deselect`.
  const calls: Record<string, string> = {
    '-ef --headers': '-Af --headers',
    '-axe': '-axA',
    '-eo pid,etime': '-A -o pid,etime',
    '-oetime': '-o etime',
    '-uhelen': '-u helen',
    'ax --sort -etime': 'ax --sort=-etime',
    'axk -euser': 'ax --sort=-euser',
    '-C mark -Nf': '-C mark -f --deselect',
  }
  expect(Object.fromEntries(Object.keys(calls).map((line) => [line, readLinuxPs(words(line)).told.join(' ')]))).toEqual(calls)
})

test('the log of a Mac can be shown, but no other file, and no filter can start anything', () => {
  // The filter is passed as a single argument, because `words` would split it at its spaces.
  const show = (filter: string) => pieceOf(classifyLog(['show', '--predicate', filter], 'darwin'))
  // Inside quotes, `FUNCTION(x)` is only text to compare with. The same word outside quotes is
  // refused below.
  expect(show('process == "kernel" AND eventMessage CONTAINS[cd] "FUNCTION(x)" || messageType == error')).toBe('')
  expect(show('process IN {"a", "b"} && NOT (processID > 5)')).toBe('')
  expect(show('FUNCTION("x", "length") == 1')).toBe('`FUNCTION` in its filter')
  // Reading a property of a value is refused as well, even of a plain text.
  expect(show('"a".description == "a"')).toBe('`.description` in its filter')
  // Whether the backslash escapes the quote decides if `CAST` lies inside the text. The test only
  // asks for a refusal and leaves open which part is named.
  expect(show('process == "a\\" OR CAST("x", "NSDate") == "')).not.toBe('')
  // Long options have to be written in full with two dashes, so `-last` is refused. An option
  // isn't taken as the value of the one before it: `--last --archive` is refused for `--archive`.
  // A word that isn't an option would name a log file and is refused too.
  const calls: Record<string, string> = {
    'show --last 1h --info --style=json': '',
    'stream --level debug --timeout 5s': '',
    help: '',
    'help show': '',
    'help show stats': '`help show stats`',
    '': '`log` alone',
    'erase --all': '`erase`',
    'show system.logarchive': '`system.logarchive`',
    'show --archive x': '`--archive`',
    'show --file=x': '`--file=x`',
    'show -last 1h': '`-last`',
    'show --info=yes': '`--info=yes`',
    'show --last': '`--last` without its value',
    'show --last --archive': '`--archive`',
  }
  expect(Object.fromEntries(Object.keys(calls).map((line) => [line, pieceOf(classifyLog(words(line), 'darwin'))]))).toEqual(calls)
  expect(pieceOf(classifyLog(['show'], 'linux'))).toBe('not available here.')
  // A made-up option list, to test short letters. A value may follow its letter directly, as in
  // `-l1h`, but a flag takes none, so `-i5` is refused as a whole.
  const lettered = [{ long: 'last', short: 'l', kind: 'value' } as const, { long: 'info', short: 'i', kind: 'flag' } as const]
  const read = ['-l 1h -i', '-l1h', '-i5', '-la', '-x', '-l'].map((line) => refusedOption(words(line), lettered))
  expect(read).toEqual([undefined, undefined, '`-i5`', '`-la`', '`-x`', '`-l` without its value'])
})

/** For tier B, also what the program gets. */
const tierOf = (line: string) => {
  // `''` in a table stands for an empty argument, which splitting at single spaces can't express
  // clearly.
  const [name = '', ...args] = words(line).map((word) => (word === "''" ? '' : word))
  const call = classifyUnsandboxed(name, args)
  // `wc -lw notes.txt` reads `-lw < notes.txt`: the file is no longer among the arguments, but is
  // given apart as the operand.
  return call.tier === 'B' ? `${call.argv.join(' ')} < ${call.operand}` : call.tier
}

test('a core utility only leaves the sandbox with files that the shell has opened for it', () => {
  // A call without files is tier A, one with a single file is tier B, and everything else stays in
  // the sandbox. That includes options that name files or commands (`sort -o`, `sort
  // --compress-program`), shortened options such as `--lin`, and a second operand, which `uniq`
  // would write to. `grep` gets a `--label`, since it can't know the name of a file that arrives
  // as its input. After `--`, `-l` is a file name. `constructor` is on every JavaScript object, so
  // a careless lookup would take it for a known program.
  const calls: Record<string, string> = {
    'wc -l': 'A',
    'wc -l -': 'A',
    'wc -lw notes.txt': '-lw < notes.txt',
    'wc -l a b': 'sandbox',
    'wc -l - b': 'sandbox',
    "wc ''": 'sandbox',
    'wc a\nb': 'sandbox',
    'wc --files0-from=list': 'sandbox',
    'wc --files0-from list': 'sandbox',
    'wc --lin notes.txt': 'sandbox',
    'wc -- -l': '-- < -l',
    'cat notes.txt': ' < notes.txt',
    'cat +1': 'sandbox',
    'head -5 notes.txt': '-5 < notes.txt',
    'head notes.txt -5': 'sandbox',
    'head -n 5 notes.txt': '-n 5 < notes.txt',
    'head -n5 -v notes.txt': 'sandbox',
    'head -n': 'sandbox',
    'tail -f notes.txt': 'sandbox',
    'tail --pid=1 notes.txt': 'sandbox',
    'sort -k2,2n -t , notes.txt': '-k2,2n -t , < notes.txt',
    'sort -o notes.txt': 'sandbox',
    'sort -ro notes.txt': 'sandbox',
    'sort -T /tmp': 'sandbox',
    'sort --compress-program=sh': 'sandbox',
    'sort --compress-prog sh': 'sandbox',
    'sort --files0-from=-': 'sandbox',
    'sort --random-source=x': 'sandbox',
    'sort -c notes.txt': 'sandbox',
    'sort notes.txt -c': '-c < notes.txt',
    'sort -c=quiet notes.txt': '-c=quiet < notes.txt',
    'uniq in out': 'sandbox',
    'uniq - out': 'sandbox',
    'shuf -i 1-5': 'A',
    'shuf -i 1-5 x': 'sandbox',
    'shuf -e x': 'sandbox',
    'sha256sum notes.txt': 'sandbox',
    'sha256sum -c': 'sandbox',
    sha256sum: 'A',
    'date +%F': 'A',
    'date -d tomorrow +%F': 'A',
    'date -f list': 'sandbox',
    'date -r notes.txt': 'sandbox',
    'date -s 12:00': 'sandbox',
    'date 010112002026': 'sandbox',
    'date -I +%F': 'sandbox',
    'basenc --base64 x': '--base64 < x',
    'basenc --base64 --base32 x': 'sandbox',
    'basenc x': 'sandbox',
    'grep TODO': 'A',
    'grep TODO notes.txt': '--label=notes.txt TODO < notes.txt',
    'grep -e TODO notes.txt': '--label=notes.txt -e TODO < notes.txt',
    'grep -e TODO notes.txt b': 'sandbox',
    'grep -r TODO': 'sandbox',
    'grep -nr TODO': 'sandbox',
    'grep -f list': 'sandbox',
    'grep -f list notes.txt': 'sandbox',
    'grep -d recurse TODO': 'sandbox',
    'grep --directories=recurse TODO': 'sandbox',
    'grep --exclude-from=x TODO': 'sandbox',
    'grep --color TODO': 'sandbox',
    'grep TODO -- -x': '--label=-x TODO -- < -x',
    'seq -s , 5': 'A',
    'env sh': 'sandbox',
    'tee notes.txt': 'sandbox',
    'split notes.txt': 'sandbox',
    'constructor x': 'sandbox',
    'uname -a': 'A',
    'uname x': 'sandbox',
  }
  // Kept as pairs, so that the object built from them has the same keys as the table.
  const read = Object.keys(calls).map((line) => [line, tierOf(line)])
  expect(Object.fromEntries(read)).toEqual(calls)
})

test('a program belongs to the system by its owner, and on Windows by its folder', () => {
  // Platform and system root are passed in, so the Windows rule can be tested on any system.
  const onWindows = (program: string) => systemOwned(program, { platform: 'win32', systemRoot: 'C:\\Windows' })
  // Upper and lower case don't matter, and `..` is resolved before the folder is compared.
  expect([onWindows('c:\\windows\\system32\\TASKLIST.exe'), onWindows('C:\\Windows\\System32\\x\\..\\tasklist.exe')]).toEqual([true, true])
  // Only files directly in `System32` count, not those in a folder below it or in the Windows
  // folder itself.
  expect([onWindows('C:\\Windows\\System32\\wbem\\wmic.exe'), onWindows('C:\\Windows\\x.exe')]).toEqual([false, false])
  expect(systemOwned('C:\\Windows\\System32\\a.exe', { platform: 'win32', systemRoot: '' })).toBe(false)
})
