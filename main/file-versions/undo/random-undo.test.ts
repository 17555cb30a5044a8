/*
 * Draws random steps from a seed, passes them as calls to four turns, undoes the replies and looks
 * at the whole folder afterwards. `randomTurns` keeps snapshots of the folder, with which the
 * first two tests compare the result. The last test mixes in writes by others and asks just that
 * their marked text survives, not that a former state returns. The helpers share `programs`, which
 * is opened anew before each test. Failure messages carry the seed and the steps, so that a
 * sequence can be tried again.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { ensureChat } from '@tesselwick/workspace/lib/chats/making.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { moving } from '../../base/files/moves.ts'
import { randomFrom } from '../../files/actions/random-actions.fixture.ts'
import { addGrant } from '../../permissions/grants/chat-grants.ts'
import { type NotingProgram, programOfTurn } from '../noting-program.fixture.ts'
import { fileVersionsOfTurns } from '../of-turns.ts'
import { openPrograms, undoAll, type Programs, type Reply } from './programs.fixture.ts'

// Programs do random things in a folder of the person, and the replies are undone.

let programs: Programs
/**
 * Looks `programs` up at each call, since every test gets another one.
 */
const at = (name: string) => programs.at(name)

beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

/** To try other sequences: `UNDO_SEED=7`, or `UNDO_SEED=1-100`. */
const [FIRST, LAST = FIRST] = (process.env.UNDO_SEED ?? '1-3').split('-').map(Number)
/**
 * `1-3` gives 1, 2 and 3. With a single number such as `7`, `LAST` falls back to `FIRST` and there
 * is one seed.
 */
const SEEDS = Array.from({ length: LAST - FIRST + 1 }, (_, index) => FIRST + index)

function randomStep(random: ReturnType<typeof randomFrom>, number: number): [string, (program: NotingProgram) => void] {
  const place = () => `${random.of(['.', 'x', 'y', 'x/deep', 'z'])}/${random.of(['a', 'b', 'c', 'link'])}`
  // The places are drawn here and not inside the acts, so a label names the very places that its
  // act uses, however much later it runs.
  const [one, other, top, target] = [place(), place(), random.of(['x', 'y', 'x/deep', 'z']), random.of(['z', 'y', 'x', 'y/new'])]
  return random.of<[string, (program: NotingProgram) => void]>([
    [`write ${one}`, (program) => program.write(one, `new ${number}`)],
    [`save ${one}`, (program) => program.save(one, `new ${number}`)],
    [`remove ${one}`, (program) => program.remove(one)],
    [`move ${one} to ${other}`, (program) => program.move(one, other)],
    [`move ${top} to ${target}`, (program) => program.move(top, target)],
    [`remove ${top}`, (program) => program.remove(top)],
    [`make ${top}`, (program) => program.makeFolder(top)],
    [`link ${one}`, (program) => program.link(one, 'b')],
    [`permit ${one}`, (program) => program.permit(one, 0o600)],
  ])
}

function putRandomFiles() {
  // `z` and the name `c` are missing at first, so that steps also meet places that aren't there.
  // `x/empty` has nothing in it, so it would get lost if only files were brought back.
  for (const each of ['.', 'x', 'y', 'x/deep', 'x/empty']) {
    mkdirSync(at(each), { recursive: true })
    if (each !== 'x/empty') for (const name of 'ab') writeFileSync(at(`${each}/${name}`), `old ${each}/${name}`)
  }
  symlinkSync('a', at('x/link'))
}

async function randomTurns(seed: number) {
  const random = randomFrom(seed)
  putRandomFiles()
  // The first snapshot comes before any reply, so `states[index]` is what reply `index` found.
  // Four replies make five snapshots.
  const states = [programs.all()]
  const replies: Reply[] = []
  const did: string[] = []
  for (let count = 0; count < 4; count++) {
    did.push(`reply ${count}:`)
    const calls = Array.from({ length: 1 + random.below(3) }, () => {
      const acts = Array.from({ length: 1 + random.below(3) }, (_, index) => randomStep(random, count * 10 + index))
      return (program: NotingProgram) => {
        did.push('-')
        for (const [name, act] of acts) {
          // Each act has its own `try`, so one that fails doesn't keep the next from running. Its
          // name is added after it, so `did` lists just those that went through.
          try {
            act(program)
            did.push(name)
          } catch {
            // The folder around it isn't there.
          }
        }
      }
    })
    replies.push(await programs.turn(...calls))
    states.push(programs.all())
  }
  return { did, random, replies, states }
}

test.each(SEEDS)(
  'whatever replies did to a folder, undoing them from last to first restores it exactly (%i)',
  { timeout: 60_000 },
  async (seed) => {
    const { did, replies, states } = await randomTurns(seed)
    for (const [index, { undo }] of Array.from(replies.entries()).toReversed()) {
      const { refused } = await undo()
      // Checked after each undo and not just at the end: once reply 3 is undone, the folder must
      // equal `states[3]`, the snapshot taken after reply 2. The snapshots hold permissions and
      // the times of files, so the right text alone isn't enough.
      expect([refused, programs.all()], `seed ${seed}, undoing ${index} of:\n${did.join('\n')}`).toEqual([[], states[index]])
    }
  },
)

test.each(SEEDS)(
  'whatever replies did to a folder, undoing all in any order restores it exactly (%i)',
  { timeout: 60_000 },
  async (seed) => {
    // The same seed draws the same turns as in the test before, since `randomTurns` draws the
    // steps of a turn before it runs.
    const { did, random, replies, states } = await randomTurns(seed)
    const order = await undoAll(replies, random)
    // The states on the way depend on the order, so only the last one can be compared, with what
    // was there before all replies.
    expect(programs.all(), `seed ${seed}, undoing ${order.join(', ')} of:\n${did.join('\n')}`).toEqual(states[0])
  },
)

/** Does something that the person, another program or another chat could do at that moment. */
async function actAsOthers(count: number, random: ReturnType<typeof randomFrom>, other: NotingProgram): Promise<string> {
  const names = Object.entries(programs.all())
  // Links and folders are told by how `stateOf` describes them. The files here begin with "old",
  // "new" or "theirs", so none is mistaken for one.
  const files = names.flatMap(([name, what]) => (what.startsWith('folder') || what.startsWith('->') ? [] : [name]))
  const folders = ['.', ...names.flatMap(([name, what]) => (what.startsWith('folder') ? [name] : []))]
  // `count` is the length of the log, which grows after each act, so no two marks are the same.
  // The semicolon keeps `theirs 1;` from being found in `theirs 12;`.
  const text = `theirs ${count};`
  const made = `${random.of(folders)}/theirs ${count}`
  const old = files.length ? random.of(files) : made
  // Keeps what was in the file. Otherwise others would wipe out earlier marks themselves.
  const whole = `${existsSync(at(old)) ? readFileSync(at(old), 'utf8') : ''}${text}\n`
  const acts: Record<string, () => unknown> = {
    [`somebody saves ${old}`]: () => writeFileSync(at(old), whole),
    [`somebody replaces ${old}`]: () => {
      writeFileSync(at(`${old}~`), whole)
      renameSync(at(`${old}~`), at(old))
    },
    [`somebody makes ${made}`]: () => writeFileSync(at(made), text),
    [`somebody moves ${old} to ${made}`]: async () => {
      // Without any files, `old` is the same as `made`, which isn't there yet.
      if (!existsSync(at(old))) return
      await moving({ from: at(old), to: at(made), kind: 'moved', by: 'person' }, async () => renameSync(at(old), at(made)))
      writeFileSync(at(made), whole)
    },
    [`another chat writes ${old}`]: () => other.write(old, whole),
    [`another chat makes ${made}`]: () => other.write(made, text),
  }
  const what = random.of(Object.keys(acts))
  await acts[what]()
  return what
}

test.each(SEEDS)(
  'whatever others do beside replies and between their steps, undoing the replies loses nothing of theirs (%i)',
  { timeout: 60_000 },
  async (seed) => {
    const random = randomFrom(seed)
    const other = {
      chatId: (await ensureChat({ firstWords: 'Another', sessionId: StoreId.newSessionId() })).id,
      sessionId: StoreId.newSessionId(),
    }
    await addGrant(other.chatId, { path: programs.folder, source: 'card' })
    // No turn of `programs` runs for this other chat, so its hooks are called by hand: this one
    // before its first write, and `callsEnd` after its last, before anything is undone.
    await fileVersionsOfTurns.begins?.(other)
    putRandomFiles()
    const did: string[] = []
    const replies: Reply[] = []
    for (let count = 0; count < 4; count++) {
      did.push(`reply ${count}:`)
      const calls = Array.from({ length: 2 }, () => async (program: NotingProgram) => {
        for (let step = 0; step < 3; step++) {
          // The text has the reply and the step in it: step 2 of reply 1 writes `new 12`. So no
          // two steps write the same.
          const [name, act] = randomStep(random, count * 10 + step)
          try {
            act(program)
            did.push(`  ${name}`)
          } catch {
            // The folder around it isn't there.
          }
          if (random.below(2)) did.push(await actAsOthers(did.length, random, programOfTurn(other, programs.folder)))
        }
      })
      replies.push(await programs.turn(...calls))
      if (random.below(2)) did.push(await actAsOthers(did.length, random, programOfTurn(other, programs.folder)))
    }
    await fileVersionsOfTurns.callsEnd?.(other)
    // Looks through the contents of all files, whatever their names, since a mark may end up
    // elsewhere when its file is moved back.
    const theirs = () => new Set(Object.values(programs.all()).flatMap((what) => what.match(/theirs \d+;/g) ?? []))
    // Taken after the last reply, because a later step may itself have removed or overwritten a
    // mark. Undoing answers just for those still there.
    const before = theirs()
    await undoAll(replies, random)
    // Goes one way: a mark that is missing afterwards fails, while one that an undo brings back is
    // fine.
    expect(before.difference(theirs()), `seed ${seed}:\n${did.join('\n')}`).toEqual(new Set())
  },
)
