import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import { ensureChat } from '@tesselwick/workspace/lib/chats/making.ts'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { moveToLinuxTrash } from '../../../packages/desktop/src/system/linux-trash.ts'
import { startProvider, type Provider } from '../../../tests/provider/start-provider.ts'
import { openTurns } from '../../agent/session/turns.fixture.ts'
import { moving } from '../../base/files/moves.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { randomFrom } from '../../files/actions/random-actions.fixture.ts'
import { addGrant } from '../../permissions/grants/chat-grants.ts'
import { type NotingProgram, programOfTurn } from '../noting-program.fixture.ts'
import { fileVersionsOfTurns } from '../of-turns.ts'
import { giveVersionPaths } from '../version-paths.fixture.ts'
import { undoableReplies, undoReplyFiles } from './undo-replies.ts'

// Programs do random things in a folder of the person, and the replies are undone.

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
let folder: string
let steps: ((program: NotingProgram) => unknown)[]
const at = (name: string) => path.join(folder, name)

beforeEach(async () => {
  steps = []
  const run = async () => {
    await steps.shift()?.(programOfTurn(turns, folder))
    return ok({ done: true })
  }
  turns = await openTurns(await startProvider(), {
    tools: { run: { readOnly: false, execute: run } },
    stages: { hooks: [fileVersionsOfTurns] },
  })
  folder = path.join(turns.root, 'person')
  giveVersionPaths(folder)
  const dataHome = path.join(turns.root, 'data')
  vi.stubEnv('XDG_DATA_HOME', dataHome)
  const trashItem = async ({ at: item }: Place) => void (await moveToLinuxTrash(item, { dataHome, userId: process.getuid?.() ?? 0 }))
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { trashItem, tempFolders: [] }))
  mkdirSync(folder)
  await addGrant(turns.chatId, { path: folder, source: 'card' })
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await turns.close()
})

/** Everything in the folder, with its kind, permissions and time. */
const all = () =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .toSorted()
      .map((name) => {
        const stats = lstatSync(at(name))
        const what = stats.isSymbolicLink() ? `-> ${readlinkSync(at(name))}` : stats.isFile() ? `${readFileSync(at(name), 'utf8')} ${stats.mtimeMs}` : 'folder'
        return [name, `${what} ${(stats.mode & 0o7777).toString(8)}`]
      }),
  )

async function turn(...calls: ((program: NotingProgram) => unknown)[]) {
  steps = calls
  turns.provider.answer(...calls.map(() => ({ parts: [{ tool: 'run', input: { name: '' } }] })), 'Done.')
  await turns.say('Do it')
  await turns.rest()
  const messageId = (await turns.transcript()).findLast(({ role }) => role === 'assistant')!.id
  return {
    offer: async () => (await undoableReplies(turns.chatId)).find((reply) => reply.messageId === messageId),
    undo: () => undoReplyFiles({ chatId: turns.chatId, messageId }),
  }
}

/** To try other sequences: `UNDO_SEED=7`, or `UNDO_SEED=1-100`. */
const [FIRST, LAST = FIRST] = (process.env.UNDO_SEED ?? '1-3').split('-').map(Number)
const SEEDS = Array.from({ length: LAST - FIRST + 1 }, (_, index) => FIRST + index)

function randomStep(random: ReturnType<typeof randomFrom>, number: number): [string, (program: NotingProgram) => void] {
  const place = () => `${random.of(['.', 'x', 'y', 'x/deep', 'z'])}/${random.of(['a', 'b', 'c', 'link'])}`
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
  for (const each of ['.', 'x', 'y', 'x/deep', 'x/empty']) {
    mkdirSync(at(each), { recursive: true })
    if (each !== 'x/empty') for (const name of 'ab') writeFileSync(at(`${each}/${name}`), `old ${each}/${name}`)
  }
  symlinkSync('a', at('x/link'))
}

async function randomTurns(seed: number) {
  const random = randomFrom(seed)
  putRandomFiles()
  const states = [all()]
  const replies: Awaited<ReturnType<typeof turn>>[] = []
  const did: string[] = []
  for (let count = 0; count < 4; count++) {
    did.push(`reply ${count}:`)
    const calls = Array.from({ length: 1 + random.below(3) }, () => {
      const acts = Array.from({ length: 1 + random.below(3) }, (_, index) => randomStep(random, count * 10 + index))
      return (program: NotingProgram) => {
        did.push('-')
        for (const [name, act] of acts) {
          try {
            act(program)
            did.push(name)
          } catch {
            // The folder around it isn't there.
          }
        }
      }
    })
    replies.push(await turn(...calls))
    states.push(all())
  }
  return { did, random, replies, states }
}

test.each(SEEDS)('whatever replies did to a folder, undoing them from last to first restores it exactly (%i)', { timeout: 60_000 }, async (seed) => {
  const { did, replies, states } = await randomTurns(seed)
  for (const [index, { undo }] of Array.from(replies.entries()).toReversed()) {
    const { refused } = await undo()
    expect([refused, all()], `seed ${seed}, undoing ${index} of:\n${did.join('\n')}`).toEqual([[], states[index]])
  }
})

/** Undoes replies in any order, as often as they offer something. Some have to wait for others. */
async function undoAll(replies: readonly Awaited<ReturnType<typeof turn>>[], random: ReturnType<typeof randomFrom>) {
  const order = Array.from(replies.keys()).toSorted(() => random.below(3) - 1)
  for (let isMore = true, round = 0; isMore && round < 20; round++) {
    isMore = false
    for (const index of order) {
      if (!(await replies[index].offer())?.back.length) continue
      await replies[index].undo().catch(() => undefined)
      isMore = true
    }
  }
  return order
}

test.each(SEEDS)('whatever replies did to a folder, undoing all in any order restores it exactly (%i)', { timeout: 60_000 }, async (seed) => {
  const { did, random, replies, states } = await randomTurns(seed)
  const order = await undoAll(replies, random)
  expect(all(), `seed ${seed}, undoing ${order.join(', ')} of:\n${did.join('\n')}`).toEqual(states[0])
})

/** Does something that the person, another program or another chat could do at that moment. */
async function actAsOthers(count: number, random: ReturnType<typeof randomFrom>, other: NotingProgram): Promise<string> {
  const names = Object.entries(all())
  const files = names.flatMap(([name, what]) => (what.startsWith('folder') || what.startsWith('->') ? [] : [name]))
  const folders = ['.', ...names.flatMap(([name, what]) => (what.startsWith('folder') ? [name] : []))]
  const text = `theirs ${count};`
  const made = `${random.of(folders)}/theirs ${count}`
  const old = files.length ? random.of(files) : made
  const whole = `${existsSync(at(old)) ? readFileSync(at(old), 'utf8') : ''}${text}\n`
  const acts: Record<string, () => unknown> = {
    [`somebody saves ${old}`]: () => writeFileSync(at(old), whole),
    [`somebody replaces ${old}`]: () => {
      writeFileSync(at(`${old}~`), whole)
      renameSync(at(`${old}~`), at(old))
    },
    [`somebody makes ${made}`]: () => writeFileSync(at(made), text),
    [`somebody moves ${old} to ${made}`]: async () => {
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
    const other = { chatId: (await ensureChat({ firstWords: 'Another', sessionId: StoreId.newSessionId() })).id, sessionId: StoreId.newSessionId() }
    await addGrant(other.chatId, { path: folder, source: 'card' })
    await fileVersionsOfTurns.begins?.(other)
    putRandomFiles()
    const did: string[] = []
    const replies: Awaited<ReturnType<typeof turn>>[] = []
    for (let count = 0; count < 4; count++) {
      did.push(`reply ${count}:`)
      const calls = Array.from({ length: 2 }, () => async (program: NotingProgram) => {
        for (let step = 0; step < 3; step++) {
          const [name, act] = randomStep(random, count * 10 + step)
          try {
            act(program)
            did.push(`  ${name}`)
          } catch {
            // The folder around it isn't there.
          }
          if (random.below(2)) did.push(await actAsOthers(did.length, random, programOfTurn(other, folder)))
        }
      })
      replies.push(await turn(...calls))
      if (random.below(2)) did.push(await actAsOthers(did.length, random, programOfTurn(other, folder)))
    }
    await fileVersionsOfTurns.callsEnd?.(other)
    const theirs = () => new Set(Object.values(all()).flatMap((what) => what.match(/theirs \d+;/g) ?? []))
    const before = theirs()
    await undoAll(replies, random)
    expect(before.difference(theirs()), `seed ${seed}:\n${did.join('\n')}`).toEqual(new Set())
  },
)
