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

const LINES = ['# The garden', '', 'It had rained all night.', '', 'Nobody was up yet.', '', 'Then the gate opened.', '']
const CHAPTER = LINES.join('\n')
const MINE = 'Only the old cat sat on the wall.'
/** The chapter with a sentence of the person's. */
const SAVED = LINES.toSpliced(4, 0, MINE, '').join('\n')
/** The chapter as the agent writes it, without that. */
const REWRITTEN = CHAPTER.replace('opened', 'creaked')

const python = (text: string) => `python3 - <<'END'\nimport glob\nopen(sorted(glob.glob('*.md'))[0], 'w').write("""${text}""")\nEND`
const heredoc = (text: string, name = 'one.md') => `cat > ${name} <<'END'\n${text}END\n`
const [READ, WRITE] = ['cat *.md', 'write_file']
const READS: Record<string, () => Act> = {
  [READ]: () => writer.bash(READ),
  read_file: () => writer.call('read_file', 'one.md'),
  'a loop': () => writer.bash('for file in *.md; do echo "== $file"; cat "$file"; done'),
  'a variable': () => writer.bash('name=one; text=$(<$name.md); echo "$text"'),
  'numbered lines': () => writer.bash('cat -n one.md'),
  'a search': () => writer.bash('rg "" .'),
  Python: () => writer.bash(`python3 -c "import glob; print([open(name).read() for name in glob.glob('*.md')])"`),
}
const WRITES: Record<string, (text: string) => Act> = {
  [WRITE]: (content) => writer.call(WRITE, 'one.md', { content }),
  'cat >': (text) => writer.bash(heredoc(text)),
  'a loop': (text) => writer.bash(`for file in one; do ${heredoc(text, '$file.md')}done`),
  Python: (text) => writer.bash(python(text)),
  'a new file moved there': (text) => writer.bash(`${heredoc(text, 'new')}mv new one.md`),
}
const WAYS = [
  ...Object.keys(READS).flatMap((read) => [WRITE, 'cat >'].map((write) => [read, write] as const)),
  ...Object.keys(WRITES)
    .slice(2)
    .map((write) => [READ, write] as const),
]

test.each(WAYS)('what the person saved since the agent read it by %s stays when it writes by %s', async (read, write) => {
  await writer.turn(READS[read]())
  writer.save('one.md', SAVED)
  const rewrite = () => writer.turn(WRITES[write](REWRITTEN))
  const [told] = await rewrite()
  expect([told, writer.read('one.md')]).toEqual([expect.stringMatching(/omebody else[^]*Only the old cat/), expect.stringContaining(MINE)])
  // Now it knows that.
  await rewrite()
  expect(writer.read('one.md')).toBe(REWRITTEN)
})

test.each<[what: string, acts: () => Act[], left: string]>([
  [
    'an edit beside it',
    () => [writer.call('edit_file', 'one.md', { oldString: 'all night', newString: 'for hours' })],
    REWRITTEN.replace('all night', 'for hours'),
  ],
  [
    'a program that changed a word',
    () => [writer.bash(`sed -i 's/all night/for hours/' one.md`)],
    REWRITTEN.replace('all night', 'for hours'),
  ],
])('%s doesn’t count as having read what somebody else saved', async (_, acts, rewritten) => {
  await writer.turn(writer.bash(READ))
  writer.write('one.md', SAVED)
  await writer.turn(...acts())
  const [told] = await writer.turn(WRITES[WRITE](rewritten))
  expect(told).toContain(`\n+${MINE}`)
  await writer.turn(writer.bash(heredoc(rewritten)))
  expect(writer.read('one.md')).toBe(rewritten)
})

test('what somebody else saved stays unread if a program changes a word in it', async () => {
  await writer.turn(writer.bash(READ))
  writer.save('one.md', SAVED.replace('opened.', 'opened. It was Tom.'))
  await writer.turn(writer.bash(`sed -i 's/old cat/young cat/; s/gate/door/' one.md`))
  const changed = REWRITTEN.replace('gate', 'door')
  const [told] = await writer.turn(WRITES[WRITE](changed))
  expect(told).toMatch(/Only the young cat[^]*It was Tom/)
  await writer.turn(WRITES[WRITE](changed))
  expect(writer.read('one.md')).toBe(changed)
})

const SLOW = `python3 - <<'END'
import glob, os, time
texts = {name: open(name).read() for name in glob.glob('*.md')}
open('started', 'w').close()
while not os.path.exists('saved'): time.sleep(0.02)
for name, text in texts.items(): open(name, 'w').write(text.replace('night', 'day').replace('Another', 'One more'))
END`
const EDITED = 'It had rained all night, until four.'

test.each<[what: string, by: 'save' | 'write', text: string, told: string, left: string]>([
  ['the person adds while a slow script works comes back', 'save', SAVED, MINE, MINE],
  ['another program adds while a slow script works is told', 'write', SAVED, MINE, 'It had rained all day.'],
  [
    'the person changes where a slow script does, too, is told',
    'save',
    CHAPTER.replace(LINES[2], EDITED),
    EDITED,
    'It had rained all day.',
  ],
])('what %s', async (_, by, text, tells, left) => {
  const saved = vi
    .waitFor(() => writer.read('started'), 20_000)
    .then(() => {
      writer[by]('one.md', text)
      writer.write('saved', '')
    })
  const [told] = await writer.turn(writer.bash(SLOW))
  await saved
  expect(told).toContain(tells)
  expect([writer.read('one.md'), writer.read('two.md')]).toEqual([expect.stringContaining(left), expect.stringContaining('One more')])
})

test('what the person adds while a slow script works comes back, though an earlier program had changed most lines', async () => {
  await writer.turn(writer.bash(READ), writer.bash(`sed -i 's/e/E/' *.md`))
  const [text, saved] = [writer.read('one.md'), vi.waitFor(() => writer.read('started'), 20_000)]
  const turn = writer.turn(writer.bash(SLOW))
  await saved
  writer.save('one.md', text.replace('opened.', `opened. ${MINE}`))
  writer.write('saved', '')
  const [told] = await turn
  expect([told, writer.read('one.md')]).toEqual([
    expect.stringContaining(MINE),
    text.replace('night', 'day').replace('opened.', `opened. ${MINE}`),
  ])
})

test('what somebody takes out while the model writes stays out, but can come back once it is asked again', async () => {
  const without = CHAPTER.replace('Nobody was up yet.\n\n', '')
  const rewrite = WRITES[WRITE](REWRITTEN)
  const save = async () => {
    // The times of files lag a little behind the clock.
    await pause(20)
    writer.write('one.md', without)
  }
  const [, told] = await writer.turn(writer.bash(READ), save, rewrite)
  expect([told, writer.read('one.md')]).toEqual([expect.stringContaining('\n-Nobody was up yet.'), without])
  await writer.turn(rewrite)
  expect(writer.read('one.md')).toBe(REWRITTEN)
})

test('what the agent had taken out and the person has put back stays', async () => {
  const without = CHAPTER.replace('Nobody was up yet.\n\n', '')
  await writer.turn(writer.bash(READ), WRITES[WRITE](without))
  writer.save('one.md', CHAPTER)
  const [told] = await writer.turn(WRITES[WRITE](without.replace('opened', 'creaked')))
  expect([told, writer.read('one.md')]).toEqual([expect.stringContaining('\n+Nobody was up yet.'), CHAPTER])
})

test.each<[what: string, first: () => Act[], text?: string]>([
  ['was never read', () => []],
  [
    'only the chat’s own programs have changed since',
    () => [writer.bash(READ), writer.bash(`python3 -c "open('one.md', 'w').write('Line\\n' * 9)"`)],
  ],
  ['was read again', () => [writer.bash(READ), () => writer.save('one.md', SAVED), writer.bash('cat one.md')]],
  ['was read again', () => [writer.bash(READ), () => writer.save('one.md', SAVED), writer.bash('cat one.md')], ''],
  ['was saved before the agent read a part of it', () => [writer.bash('head -3 one.md')]],
])('a text that %s is overwritten', async (_, first, text = 'Mine.\n') => {
  await writer.turn(...first(), WRITES[WRITE](text))
  expect(writer.read('one.md')).toBe(text)
})

test('what a program writes anew keeps what the person has added, but not its own old lines', async () => {
  const listed = (count: number) => Array.from({ length: 5 }, (_, n) => `${n} is a bird\n`).join('') + `All ${count} of them\n`
  const list = (count: number) =>
    writer.bash(`python3 -c "open('list', 'w').write(''.join(f'{n} is a bird\\n' for n in range(5)) + 'All ${count} of them\\n')"`)
  await writer.turn(list(5))
  expect(writer.read('list')).toBe(listed(5))
  writer.save('list', `${MINE}\n${listed(5)}`)
  const [told] = await writer.turn(list(6))
  expect([told, writer.read('list')]).toEqual([expect.stringContaining(MINE), `${MINE}\n${listed(6)}`])
})

test('what the person saves while a script goes on in the background comes back, too', async () => {
  const slow = writer.bash(SLOW) as { input: object }
  const [running] = await writer.turn({ tool: 'bash', input: { ...slow.input, yieldMs: 1000 } })
  expect(running).toContain('bg_1')
  await vi.waitFor(() => writer.read('started'), 20_000)
  writer.save('one.md', SAVED)
  writer.write('saved', '')
  await vi.waitFor(() => expect(writer.read('one.md')).toMatch(/all day[^]*Only the old cat/), 20_000)
  const [told] = await writer.turn(writer.bash('true; fg bg_1'))
  expect(told).toContain(MINE)
})

test('a text that the person has written almost anew isn’t replaced by the old one', async () => {
  const anew = 'The whole story happens at sea.\n\nNobody has a garden there.\n'
  await writer.turn(writer.bash(READ))
  writer.save('one.md', anew)
  const rewrite = WRITES[WRITE](REWRITTEN)
  expect(await writer.turn(rewrite)).toEqual([expect.stringContaining('+Nobody has a garden there.')])
  expect(writer.read('one.md')).toBe(anew)
  await writer.turn(rewrite)
  expect(writer.read('one.md')).toBe(REWRITTEN)
  writer.save('one.md', anew)
  expect(await writer.turn(writer.bash(heredoc(REWRITTEN)))).toEqual([expect.stringContaining('Nobody has a garden there.')])
})

test('a file that was never read keeps nothing beside what a command moves there, though some of its lines are known', async () => {
  writer.write('three.md', 'end\nNobody was up yet.\nAnd much else that\nnobody has read so far.\n')
  await writer.turn(writer.bash(`cat one.md; echo new > old; echo new > new && mv new three.md`))
  expect(writer.read('three.md')).toBe('new\n')
})

test.each([
  ['first', `${MINE}\n\n${CHAPTER}`],
  ['last', `${CHAPTER}\n${MINE}\n`],
])('what the person adds as the %s line of a text that the agent has written by commands stays', async (_, saved) => {
  await writer.turn(writer.bash(heredoc(CHAPTER) + heredoc(CHAPTER, 'copy.md')))
  writer.save('one.md', saved)
  const [told] = await writer.turn(writer.bash(heredoc(CHAPTER)))
  expect([told, writer.read('one.md')]).toEqual([expect.stringContaining(MINE), expect.stringContaining(MINE)])
})
