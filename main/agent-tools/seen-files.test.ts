/*
 * Tests that the agent doesn't overwrite unseen what others have saved, and that it hears of what
 * its programs did to their text. Each test starts with a fresh writer and two files, and mixes
 * the agent's calls with saves by others inside one turn. Most then compare what the model was
 * told with what the file holds. The later tests let a slow script hold old text while somebody
 * saves, using two marker files to fix the order.
 */
import { execFileSync } from 'node:child_process'
import { renameSync, rmSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openWriter, type Act, type Writer } from './seen-files.fixture.ts'

let writer: Writer
beforeEach(async () => {
  writer = await openWriter()
  writer.write('one.md', CHAPTER)
  writer.write('two.md', 'Another chapter, which nobody changes.\n')
})
afterEach(() => writer.close())

/**
 * The empty last item ends the text with a newline, which heredoc() needs for END to stand on a
 * line of its own.
 */
const LINES = ['# The garden', '', 'It had rained all night.', '', 'Nobody was up yet.', '', 'Then the gate opened.', '']
const CHAPTER = LINES.join('\n')
const MINE = 'Only the old cat sat on the wall.'
/** The chapter with a sentence of the person's. */
const SAVED = LINES.toSpliced(4, 0, MINE, '').join('\n')
/** The chapter as the agent writes it, without that. */
const REWRITTEN = CHAPTER.replace('opened', 'creaked')

const heredoc = (text: string, name = 'one.md') => `cat > ${name} <<'END'\n${text}END\n`
/**
 * These are functions because the tables of tests are built before beforeEach has set `writer`.
 */
const READS: Record<string, () => Act> = {
  'cat one.md': () => writer.bash('cat one.md'),
  read_file: () => writer.call('read_file', 'one.md'),
  write_file: () => writer.call('write_file', 'one.md', { content: CHAPTER }),
}
const WRITES: Record<string, (text: string) => Act> = {
  write_file: (content) => writer.call('write_file', 'one.md', { content }),
  'cat >': (text) => writer.bash(heredoc(text)),
  Python: (text) => writer.bash(`python3 - <<'END'\nopen('one.md', 'w').write("""${text}""")\nEND`),
  'a new file moved there': (text) => writer.bash(`${heredoc(text, 'new')}mv new one.md`),
}
/** The times of files lag a little behind the clock. */
const save = (text: string) => async () => {
  // The pauses on both sides keep the save's time apart from the read before it and the write
  // after it.
  await pause(20)
  writer.save('one.md', text)
  await pause(20)
}

// Three ways of reading go with write_file, and read_file goes with four ways of writing, which
// makes seven rows instead of all twelve pairs.
test.each([...Object.keys(READS).map((read) => [read, 'write_file']), ...Object.keys(WRITES).map((write) => ['read_file', write])])(
  'what somebody has saved since `%s` stays when the agent writes all of the text by %s, until it reads it again',
  async (read, write) => {
    const rewrite = () => WRITES[write](REWRITTEN)
    // The save is no call and has no result, so `told` is the second result although the rewrite
    // is the third act.
    const [, told] = await writer.turn(READS[read](), save(SAVED), rewrite())
    expect([told, writer.read('one.md')]).toEqual([expect.stringMatching(/omebody else has saved [^]*read_file[^]*edit_file/), SAVED])
    // The new `cat` sends the model the person's text, so the same rewrite is now allowed.
    await writer.turn(writer.bash('cat one.md'), rewrite())
    expect(writer.read('one.md')).toBe(REWRITTEN)
  },
)

// The first two acts change the file, so the default for `left` has their "for hours" in it. The
// other two only look at it and leave SAVED as it is.
test.each<[what: string, acts: () => Act[], left?: string]>([
  ['an edit', () => [writer.call('edit_file', 'one.md', { oldString: 'all night', newString: 'for hours' })]],
  ['a program', () => [writer.bash(`sed -i 's/all night/for hours/' one.md`)]],
  ['a part of the text', () => [writer.bash('head -3 one.md')], SAVED],
  ['a search', () => [writer.bash('rg "" .')], SAVED],
])('%s doesn’t count as having read what somebody else saved', async (_, acts, left = SAVED.replace('all night', 'for hours')) => {
  // The last write must be refused in each row, as none of the acts before it sent the whole saved
  // text to the model.
  await writer.turn(READS.read_file(), save(SAVED), ...acts(), WRITES.write_file(REWRITTEN))
  expect(writer.read('one.md')).toBe(left)
})

test('a text that nobody has saved since the chat began is overwritten without having been read, and an own one again and again', async () => {
  // Without a read, the time of the session's first message counts, so the files from beforeEach
  // must be older than that.
  await pause(20)
  for (let turn = 0; turn < 2; turn++) {
    // The four ways write Version 0 to Version 3 in turn, each over the one before, so Version 3
    // is left.
    const told = await writer.turn(...Object.values(WRITES).map((write, index) => write(`Version ${index}.\n`)))
    expect([writer.read('one.md'), told.join('')]).toEqual(['Version 3.\n', expect.not.stringContaining('omebody')])
  }
})

test('the agent gets the path of what its command had written in place of somebody else’s text', async () => {
  const [, told] = await writer.turn(writer.bash('cat one.md'), save(SAVED), WRITES['cat >'](REWRITTEN))
  // The path is cut out of the message, up to the full stop before "Read". Without a match,
  // `version` is undefined.
  const [, version] = /kept as a version: (.+?)\. Read/.exec(told) ?? []
  const [read] = await writer.turn(writer.call('read_file', '', { filePath: version }))
  expect(read).toContain('creaked')
})

test.each([
  ['a program', `sed -i '/cat/d' one.md`],
  ['git', 'git checkout -q -- .'],
])('the agent hears which lines of others %s has taken away, unless it had read them', async (_, command) => {
  // Name and email are given with each command, so the commit doesn't depend on the computer's git
  // settings.
  const git = (...given: string[]) => execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...given], { cwd: writer.at('.') })
  git('init', '-q')
  git('add', '-A')
  // The commit holds the chapter without the person's sentence, so the later checkout takes that
  // sentence away.
  git('commit', '-qm', 'one')
  const takesAway = writer.bash(command)
  const [, told] = await writer.turn(writer.bash('cat one.md'), save(SAVED), takesAway)
  expect([told, writer.read('one.md').includes(MINE)]).toEqual([expect.stringContaining(MINE), false])
  // Only lines that are gone may be told, not others from the same file.
  expect(told).not.toContain('Nobody was up')
  await save(SAVED)()
  // This time the `cat` comes after the save, so the agent has read the line that it removes and
  // needn't be told.
  const [, again] = await writer.turn(writer.bash('cat one.md'), takesAway)
  expect(again).not.toContain(MINE)
})

test('the agent hears of no lines that were there before, or to which its program has only added something', async () => {
  await writer.turn(writer.bash('head -1 one.md'), save(SAVED))
  // The first replacement changes a line that was there before the save. The second only lengthens
  // the person's line, so none of their words are lost.
  const [told] = await writer.turn(writer.bash(`sed -i 's/night/day/; s/wall\\./wall. So was I./' one.md`))
  expect([told, writer.read('one.md')]).toEqual([expect.not.stringContaining('taken these lines'), expect.stringContaining('So was I.')])
})

test.each<[what: string, write: keyof typeof WRITES, acts: () => Act[], isTold: boolean]>([
  ['has renamed', 'write_file', () => [writer.bash('cat one.md'), () => renameSync(writer.at('one.md'), writer.at('three.md'))], true],
  ['has deleted', 'cat >', () => [writer.call('read_file', 'one.md'), () => rmSync(writer.at('one.md'))], true],
  ['hadn’t touched when it renamed it', 'write_file', () => [writer.bash('cat one.md'), writer.bash('mv one.md three.md')], false],
])('the agent hears if it writes a text again that somebody %s (%s)', async (_, write, acts, isTold) => {
  const told = await writer.turn(...acts(), WRITES[write](REWRITTEN), WRITES[write](CHAPTER))
  // Only the last two results belong to the writes, as the third row has one more call before
  // them. The second write finds the file that the first one made, so there is nothing to tell.
  expect(told.map((each) => each.includes('you knew there was gone')).slice(-2)).toEqual([isTold, false])
})

/**
 * Reads all the texts, then creates `started` and waits for `saved`, so what it writes back is
 * older than the save in between. The marker files don't end in .md and so stay out of the glob.
 */
const SLOW = `python3 - <<'END'
import glob, os, time
texts = {name: open(name).read() for name in glob.glob('*.md')}
open('started', 'w').close()
while not os.path.exists('saved'): time.sleep(0.02)
for name, text in texts.items(): open(name, 'w').write(text.replace('night', 'day').replace('Another', 'One more'))
END`
/**
 * Changes the line in which the script replaces "night", so the two changes can't be merged.
 */
const EDITED = CHAPTER.replace('all night.', 'all night, until four.')

/** Saves while the slow script works. */
async function meanwhile(act: () => unknown) {
  // Reading throws until the script has created the file, and waitFor tries again for up to 20
  // seconds.
  await vi.waitFor(() => writer.read('started'), 20_000)
  await pause(20)
  await act()
  await pause(20)
  // Lets the script go on, so it must come after the act.
  writer.write('saved', '')
}

// A plain write isn't announced as the person's save is. Its sentence is overwritten and the agent
// is only told of it, while the first two rows keep it in the file.
test.each<[what: string, by: 'save' | 'saveAsAgent' | 'write', text: string, told: string, left: string]>([
  ['the person adds while a slow script works is merged', 'save', SAVED, MINE, SAVED.replace('night', 'day')],
  ['another agent adds while a slow script works is merged', 'saveAsAgent', SAVED, MINE, SAVED.replace('night', 'day')],
  ['another program adds while a slow script works is told', 'write', SAVED, MINE, CHAPTER.replace('night', 'day')],
  ['the person changes in the same line as a slow script stays', 'save', EDITED, 'kept as a version', EDITED],
])('what %s', async (_, by, text, tells, left) => {
  // Not awaited yet, because it waits for the script, which only the turn on the next line starts.
  const saved = meanwhile(() => writer[by]('one.md', text))
  const [, told] = await writer.turn(writer.bash('cat one.md'), writer.bash(SLOW))
  await saved
  expect([told, writer.read('one.md')]).toEqual([expect.stringContaining(tells), left])
  // Nobody else touched the second file, so the script's change there must arrive whatever became
  // of the first.
  expect(writer.read('two.md')).toContain('One more')
})

test('what the person saves while a script goes on in the background is merged, too', async () => {
  const slow = writer.bash(SLOW) as { input: object }
  // The script can't finish before `saved` exists, so after this second the call returns while it
  // still runs.
  const [running] = await writer.turn({ tool: 'bash', input: { ...slow.input, yieldMs: 1000 } })
  expect(running).toContain('bg_1')
  await meanwhile(() => writer.save('one.md', SAVED))
  // The script now writes outside of any turn, so the file is checked until the merged text is
  // there.
  await vi.waitFor(() => expect(writer.read('one.md')).toBe(SAVED.replace('night', 'day')), 20_000)
  const [told] = await writer.turn(writer.bash('true; fg bg_1'))
  expect(told).toContain(MINE)
})
