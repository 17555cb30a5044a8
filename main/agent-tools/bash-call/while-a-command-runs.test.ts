/*
 * Checks what becomes of a text when others write to it while a command is still running. The
 * Python programs stop at agreed points: they create one file to say that they are ready, and wait
 * for another before they go on. `correct` does this for each step in `STEPS` and lets `before`
 * write in between, so a save falls exactly before or after a certain read or write. Some
 * sequences are fixed, others are drawn from a seed.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openWriter, type Writer } from '../seen-files.fixture.ts'

// A command corrects a text twice, while the person and other agents go on writing there.

let writer: Writer
beforeEach(async () => {
  writer = await openWriter()
})
afterEach(() => writer.close())

/**
 * Each of the eight paragraphs has both words that get corrected, so each correction touches the
 * whole text.
 */
const CHAPTER = Array.from({ length: 8 }, (_, index) => `Paragraph ${index} is one in wich nothing happens.`).join('\n\n')
const CORRECTED = CHAPTER.replaceAll('wich nothing', 'which something')
/**
 * The program reads the file again for the second correction. What others save between a read and
 * the write after it is overwritten, as the program writes back the text it had read.
 */
const CORRECTS = `python3 - <<'END'
import os, time
def wait(name):
    open(name + ' ready', 'w').close()
    while not os.path.exists(name): time.sleep(0.005)
for change in [('wich', 'which'), ('nothing', 'something')]:
    wait('read ' + change[0])
    text = open('a.md').read()
    wait('write ' + change[0])
    open('a.md', 'w').write(text.replace(*change))
wait('end')
END`
/**
 * Has to match the names and the order in `CORRECTS`, or both sides would wait for each other
 * until the time runs out.
 */
const STEPS = ['read wich', 'write wich', 'read nothing', 'write nothing', 'end'] as const

/** Runs the command. Returns what the agent is told, and how the text is then. */
async function correct(before: (step: (typeof STEPS)[number]) => unknown): Promise<{ text: string; told: string }> {
  writer.write('a.md', CHAPTER)
  const turn = writer.turn(writer.bash(CORRECTS))
  for (const step of STEPS) {
    await vi.waitFor(() => writer.read(`${step} ready`), { interval: 5, timeout: 40_000 })
    // It takes a moment until it is known how a program has left a file.
    await pause(100)
    await before(step)
    // An empty file with the name of the step lets the program go on. Until then it stands still,
    // whatever `before` does.
    writer.write(step, '')
  }
  const [told] = await turn
  return { text: writer.read('a.md'), told }
}

test('a sentence that the person replaces once a command has corrected the text doesn’t come back when that ends', async () => {
  const { text } = await correct((step) => {
    // Saved before the first read, so the program itself carries the sentence through both
    // corrections.
    if (step === 'read wich') writer.save('a.md', `${CHAPTER}\n\nNessa waited.`)
    // The last write is done, but the command still runs. The sentence is missing in the end
    // because the person replaced it, not because the command lost it.
    if (step === 'end') writer.save('a.md', writer.read('a.md').replace('Nessa waited.', 'Nobody came.'))
  })
  expect(text).toBe(`${CORRECTED}\n\nNobody came.`)
})

test('what a command has corrected and another program has added since stays if the person saves before the command ends', async () => {
  const { text } = await correct((step) => {
    if (step === 'read wich') writer.write('a.md', `A new title\n\n${CHAPTER}`)
    if (step !== 'end') return
    writer.write('a.md', `${writer.read('a.md')}\n\nA new scene.`)
    // The person's save starts from the text with the new scene, so it holds the other program's
    // words and both corrections.
    writer.save('a.md', `${writer.read('a.md')} It begins at sea.`)
  })
  expect(text).toBe(`A new title\n\n${CORRECTED}\n\nA new scene. It begins at sea.`)
})

/** To try other sequences: `UNDO_SEED=7`, or `UNDO_SEED=1-100`. Some write into a paragraph that others take out, where nobody can be right. */
const [FIRST, LAST = FIRST] = (process.env.UNDO_SEED ?? '1-3').split('-').map(Number)
/**
 * `7` gives the one seed 7, since `LAST` falls back to `FIRST`, and `1-100` gives a hundred.
 * Without the variable there are three.
 */
const SEEDS = Array.from({ length: LAST - FIRST + 1 }, (_, index) => FIRST + index)
const SENTENCES =
  'Nessa waited at the quay. The tram came without its driver. A bell rang twice. Nobody had seen the lamps. It smelled of tar and oranges. Two coats hung there. My brother wrote a letter. Rain fell until four. She counted eleven steps. Old maps lie. Gulls were asleep on every roof. Then he laughed. Their boat had no name. Somebody sang below deck. Winter began early'.split(
    '. ',
  )

test.each(SEEDS)('whatever others write and take out while a command corrects their text stays so (%i)', async (seed) => {
  let state = seed
  // Gives a whole number from 0 to `below` - 1. The same seed gives the same choices, so a failing
  // sequence can be tried again, except for small differences in timing.
  const random = (below: number) => {
    state = (state * 1103515245 + 12345) % 2147483648
    return Math.floor((state / 2147483648) * below)
  }
  const [log, stands, written] = [[] as string[], new Set<string>(), [] as string[]]
  // All the writing falls into one step. Seed 1 gives the state 1103527590, about 0.514 of the
  // range, so index 2 of 5: `read nothing`.
  const when = STEPS[random(STEPS.length)]
  const { text, told } = await correct(async (step) => {
    // Who has the text open would save again what a command overwrites in between.
    if (step === when)
      for (let count = 1 + random(4); count > 0; count--) {
        await pause(random(2) * random(100))
        const now = writer.read('a.md')
        // Only words that are in the file at this moment can be taken out. A write of the command
        // may just have removed some.
        const there = Array.from(stands).filter((words) => now.includes(words))
        const save = random(2) ? 'save' : 'saveAsAgent'
        const out = there.length && random(3) === 0 ? there[random(there.length)] : undefined
        const paragraphs = now.split('\n\n')
        const at = random(paragraphs.length)
        // Each addition takes the next unused sentence, so the count at the end can't mix up two
        // of them.
        const words = out ?? `${random(2) ? ' ' : '\n\n'}${SENTENCES[written.length]}.`
        log.push(`before ${step}, ${save}: ${out === undefined ? `to ${at}` : 'without'}${words}`)
        if (out === undefined) {
          stands.add(words)
          // `written` keeps every addition, also those taken out later, while `stands` has only
          // those that should be there in the end.
          written.push(words)
          paragraphs[at] += words
        } else stands.delete(out)
        await writer[save]('a.md', out === undefined ? paragraphs.join('\n\n') : now.replace(out, ''))
      }
  })
  // Splitting at the words gives one part more than they occur, so 2 here means that they came
  // back twice.
  const times = written.map((words) => text.split(words).length - 1)
  const how = { log, text, told }
  // Where both have changed the same lines, others' stay, and the agent makes its change again.
  const isToDo = /wich|nothing/.test(text)
  // Words that stand have to be there exactly once, and those taken out not at all. `how` is the
  // same on both sides and only serves to show the sequence when this fails.
  expect({ ...how, times, isTold: !isToDo || told.includes('kept as a version') }).toEqual({
    ...how,
    times: written.map((words) => Number(stands.has(words))),
    isTold: true,
  })
})

/**
 * The program holds all rows in memory before it reports `read`, so it can't know what is saved
 * after that. The doubled backslash leaves `\n` for Python to read.
 */
const FILLS_IN = `python3 - <<'END'
import csv, os, time
rows = list(csv.reader(open('clubs.csv')))
open('read', 'w').close()
while not os.path.exists('write'): time.sleep(0.005)
for row, value in zip(rows, ['State', 'done', 'asked', 'done']): row[1] = value
csv.writer(open('clubs.csv', 'w'), lineterminator='\\n').writerows(rows)
END`

test('a note in a table stays beside the column that a command fills in meanwhile', async () => {
  const clubs = 'Club,State,Note\nAjax,,\nBravo,,\nCelta,,\n'
  writer.write('clubs.csv', clubs)
  const turn = writer.turn(writer.bash(FILLS_IN))
  // Waits until the program has read the table. A save before that would be in its rows already.
  await vi.waitFor(() => writer.read('read'), { interval: 5, timeout: 40_000 })
  // The command writes the same word into other cells.
  writer.save('clubs.csv', clubs.replace('Bravo,,', 'Bravo,,done'))
  writer.write('write', '')
  const [told] = await turn
  // The person's `done` has to stay in the third column of Bravo, with the command's `asked`
  // before it, although the command writes `done` into the rows above and below.
  expect(writer.read('clubs.csv')).toBe('Club,State,Note\nAjax,done,\nBravo,asked,done\nCelta,done,\n')
  expect(told).toContain('Bravo,asked,done')
})
