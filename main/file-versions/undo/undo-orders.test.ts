import { renameSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { randomFrom } from '../../files/actions/random-actions.fixture.ts'
import { openPrograms, undoAll, type Programs, type Reply } from './programs.fixture.ts'

// Several replies that changed the same files, undone in any order.

let programs: Programs
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

const at = (name: string) => programs.at(name)
const put = (files: Record<string, string>) => programs.put(files)
const all = () => programs.texts()

test('undoing an older reply also undoes what later replies did to its files, and nothing else', async () => {
  put({ 'plan.txt': 'mine', 'other.txt': 'other', 'edited.txt': 'mine' })
  const first = await programs.turn('echo 1 > plan.txt; echo 1 > edited.txt; echo 1 > made.txt')
  const second = await programs.turn('echo 2 > plan.txt; echo 2 > other.txt; echo 2 > made.txt')
  put({ 'edited.txt': 'by the person' })
  const third = await programs.turn('echo 3 > plan.txt; echo 3 > edited.txt')
  expect((await first.offer())?.stay).toMatchObject([{ name: 'edited.txt', reason: 'Changed since' }])
  const { 'edited.txt': edited, 'other.txt': other } = all()
  await first.undo()
  expect(all()).toEqual({ 'edited.txt': edited, 'other.txt': other, 'plan.txt': 'mine' })
  expect((await second.offer())?.back.map(({ file }) => file)).toEqual([at('other.txt')])
  await third.undo()
  expect(all()).toEqual({ 'edited.txt': 'by the person', 'other.txt': other, 'plan.txt': 'mine' })
})

test.each([
  ['replaced a file, which was then removed', ['echo 1 > song.txt', 'mv plan.txt song.txt', 'rm song.txt']],
  ['gave a removed file’s name to another, and then renamed the folder', ['rm songs/a.txt', 'mv plan.txt songs/a.txt && mv songs lieder']],
  [
    'renamed a folder, moved its successor into it and removed both',
    ['mv songs lieder && mkdir -p songs/new', 'mv songs lieder', 'rm -r lieder'],
  ],
  [
    'moved a folder into another, renamed that one and removed it',
    ['mkdir box && mv songs box', 'mv box old', 'mv old older && rm -r older'],
  ],
  [
    'moved a file out of a folder, then renamed, emptied and removed the folder',
    ['mv songs/a.txt a.txt', 'mv songs lieder && rm lieder/b.txt', 'rm -r lieder'],
  ],
  ['created a file and removed it', ['echo 1 > new.txt', 'rm new.txt']],
])('undoing the replies from last to first restores everything if they %s', async (_, commands) => {
  put({ 'plan.txt': 'plan', 'song.txt': 'song', 'songs/a.txt': 'a', 'songs/b.txt': 'b' })
  const was = all()
  const replies = []
  for (const command of commands) replies.push(await programs.turn(command))
  for (const { undo } of replies.toReversed()) expect((await undo()).refused).toEqual([])
  expect(all()).toEqual(was)
  for (const { offer } of replies) expect((await offer())?.back ?? []).toEqual([])
})

test.each([
  [
    'changed a file, removed it and renamed its folder twice',
    ['mv songs lieder && echo 1 > lieder/a.txt', 'rm lieder/a.txt && mv lieder musik'],
  ],
  ['renamed a folder, then removed a file from it and renamed it again', ['mv songs lieder', 'rm lieder/a.txt && mv lieder musik']],
  ['changed a file and then replaced it with another', ['echo 1 > songs/a.txt', 'mv songs/b.txt songs/a.txt']],
  [
    'changed a file, replaced it with another and removed that one',
    ['echo 1 > songs/a.txt', 'mv songs/b.txt songs/a.txt', 'rm songs/a.txt'],
  ],
  [
    'removed a folder, gave its name to another and removed that one',
    ['rm -r songs', 'cp letters/c.txt letters/a.txt', 'mv letters songs', 'rm -r songs'],
  ],
  [
    'changed a file, replaced it with another while changing a third, and removed that one',
    ['echo 1 > songs/a.txt', 'mv songs/b.txt songs/a.txt && echo 2 > letters/c.txt', 'rm songs/a.txt'],
  ],
  [
    'moved a folder out of another, then that one into it, and removed both',
    ['mv songs/old box && echo 1 > letters/c.txt', 'mv songs box', 'rm -r box'],
  ],
  ['changed a file and then moved it', ['echo 1 > songs/a.txt', 'mkdir box && mv songs/a.txt box']],
  ['removed a folder and gave its name to another', ['rm -r songs', 'mv letters songs']],
  ['moved a folder away and gave its name to another', ['mv songs lieder && rm lieder/a.txt', 'mv letters songs']],
  [
    'renamed a folder, made another in its place, removed the first and put something into the other',
    ['mv songs lieder && mkdir -p songs/new', 'rm -r lieder && echo 1 > songs/b.txt'],
  ],
])('undoing the replies from first to last restores everything if they %s', async (_, commands) => {
  put({ 'songs/a.txt': 'a', 'songs/b.txt': 'b', 'songs/old/d.txt': 'd', 'letters/c.txt': 'c' })
  const was = all()
  const replies: Reply[] = []
  for (const command of commands) replies.push(await programs.turn(command))
  // What has to wait for a later reply is undone in a later round.
  for (const { undo } of replies.flatMap(() => replies)) await undo().catch(() => undefined)
  expect(all()).toEqual(was)
  for (const { offer } of replies) expect(await offer()).toMatchObject({ back: [], isUndone: true, stay: [] })
})

test('nothing is restored into another folder that has taken the name, until that one has gone back', async () => {
  put({ 'songs/a.txt': 'a', 'letters/c.txt': 'c', 'plan.txt': 'plan', 'list.txt': 'list' })
  const was = all()
  const first = await programs.turn('rm -r songs && echo 1 > plan.txt && echo 1 > list.txt')
  const second = await programs.turn('mv letters songs')
  renameSync(at('list.txt'), at('my list.txt'))
  const moved = expect.objectContaining({ name: 'list.txt', reason: 'Moved or removed since' })
  const stay = expect.arrayContaining([expect.objectContaining({ name: 'songs', reason: 'Something else is in its place' }), moved])
  expect((await first.offer())?.stay).toEqual(stay)
  await first.undo()
  expect(all()).toEqual({ 'my list.txt': '1\n', 'plan.txt': 'plan', songs: null, 'songs/c.txt': 'c' })
  expect(await first.offer()).toMatchObject({ back: [], isUndone: false, stay })
  await second.undo()
  await first.undo()
  expect(await first.offer()).toMatchObject({ back: [], isUndone: false, stay: [{ name: 'list.txt' }] })
  expect({ ...all(), 'list.txt': 'list' }).toEqual({ ...was, 'my list.txt': '1\n' })
})

test('undoing an older reply leaves later renames as they are', async () => {
  put({ 'plan.txt': 'plan', 'list.txt': 'list' })
  const first = await programs.turn('mv plan.txt plan-1.txt; mv list.txt list-1.txt; echo 1 > list-1.txt')
  const second = await programs.turn('mv plan-1.txt plan-2.txt; mv list-1.txt list-2.txt')
  const waiting = ['list-2.txt', 'plan-2.txt'].map((name) => ({ name, reason: 'Undo a later reply first' }))
  expect(await first.offer()).toMatchObject({ back: [{ file: at('list-2.txt'), to: at('list-2.txt') }], stay: waiting })
  await first.undo()
  expect(all()).toEqual({ 'list-2.txt': 'list', 'plan-2.txt': 'plan' })
  await second.undo()
  expect(all()).toEqual({ 'list-1.txt': 'list', 'plan-1.txt': 'plan' })
  await first.undo()
  expect(all()).toEqual({ 'list.txt': 'list', 'plan.txt': 'plan' })
})

test('what was away while another reply was undone is found once it is back', async () => {
  put({ 'songs/a.txt': 'a', 'songs/b.txt': 'b' })
  const first = await programs.turn('mv songs lieder')
  const second = await programs.turn('echo 1 > lieder/a.txt; mv lieder/b.txt lieder/c.txt')
  for (const name of ['a.txt', 'c.txt']) renameSync(at(`lieder/${name}`), at(`../${name}`))
  await first.undo()
  for (const name of ['a.txt', 'c.txt']) renameSync(at(`../${name}`), at(`songs/${name}`))
  expect((await second.undo()).refused).toEqual([])
  expect(all()).toEqual({ songs: null, 'songs/a.txt': 'a', 'songs/b.txt': 'b' })
})

/** To try other sequences: `UNDO_SEED=7 vitest run main/file-versions/undo -t whatever`, or `UNDO_SEED=1-100`. */
const [FIRST, LAST = FIRST] = (process.env.UNDO_SEED ?? '7').split('-').map(Number)
const SEEDS = Array.from({ length: LAST - FIRST + 1 }, (_, index) => FIRST + index)

const FOLDERS = ['.', 'x', 'y', 'x/deep']
const putRandomFiles = () =>
  put(Object.fromEntries(FOLDERS.flatMap((each) => ['a', 'b'].map((name) => [`${each}/${name}`, `old ${each} ${name}`]))))

function randomStep(random: ReturnType<typeof randomFrom>, number: number): string {
  const folder = () => random.of(FOLDERS)
  const name = () => random.of(['a', 'b', 'c'])
  const file = () => `${folder()}/${name()}`
  return random.of([
    `echo ${number} > ${file()}`,
    `python3 -c "open('${file()}', 'w').write('${number}')"`,
    `mv ${file()} ${file()}`,
    `mv ${random.of(['x', 'y', 'x/deep'])} ${random.of(['z', 'y', 'x'])}`,
    `rm ${file()}`,
    `rm -r ${random.of(['x/deep', 'y', 'z'])}`,
    `mkdir -p ${folder()}/new && cp ${file()} ${folder()}/new`,
    `python3 -c "open('${folder()}/' + chr(${97 + random.below(3)}), 'w').write('${number}')"`,
    `python3 -c "import os; os.chdir('${folder()}'); os.rename(*sorted(os.listdir())[:2])"`,
    `python3 -c "import os; os.remove('${folder()}/' + chr(${97 + random.below(3)}))"`,
  ])
}

/** Does random things to a folder with random files, in several turns. */
async function randomTurns(seed: number) {
  const random = randomFrom(seed)
  putRandomFiles()
  const states = [all()]
  const replies: (Reply & { commands: string[] })[] = []
  for (let count = 0; count < 5; count++) {
    const commands = Array.from(
      { length: 1 + random.below(3) },
      (_, index) => `{ ${randomStep(random, count * 10 + index)}; } 2>/dev/null || true`,
    )
    replies.push({ commands, ...(await programs.turn(...commands)) })
    states.push(all())
  }
  const did = replies.map(({ commands }) => commands.join('\n')).join('\n\n')
  return { random, replies, states, did }
}

test.each(SEEDS)(
  'whatever replies did to a folder, undoing them from last to first restores it (%i)',
  { timeout: 120_000 },
  async (seed) => {
    const { replies, states, did } = await randomTurns(seed)
    for (const [index, { undo }] of Array.from(replies.entries()).toReversed()) {
      await undo()
      expect(all(), `seed ${seed}, undoing ${index} of:\n${did}`).toEqual(states[index])
    }
  },
)

test.each(SEEDS)('whatever replies did to a folder, undoing all in any order restores it (%i)', { timeout: 120_000 }, async (seed) => {
  const { random, replies, states, did } = await randomTurns(seed)
  const order = await undoAll(replies, random)
  expect(all(), `seed ${seed}, undoing ${order.join(', ')} of:\n${did}`).toEqual(states[0])
})
