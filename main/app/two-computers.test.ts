/*
 * Lets two simulated computers share a workspace through a careless sync service, and checks that
 * no written word gets lost. One random source, made from the seed, chooses who acts, what they
 * do, and when files arrive, clocks change or the app restarts. Every word goes into a memory
 * shared by both people. At the end, everything is synced until nothing waits, and each computer
 * must show every remembered word, unless damage to a file explains its absence.
 */
import path from 'node:path'
import { seededRandom } from '@tesselwick/shared/seeded-random.ts'
import type * as recordSchemas from '@tesselwick/workspace/lib/records/format/record-schemas.ts'
import { expect, test, vi } from 'vitest'
import { createSyncedComputer, type Chat, type SyncedComputer } from './synced-computer.fixture.ts'
import { createSyncService } from './sync-service.fixture.ts'

/** Set the variable to try other seeds, such as "7" or "100-130". */
const [FIRST, LAST = FIRST] = (process.env.TESSELWICK_SEEDS ?? '1-2').split('-').map(Number)
const STEPS = 150
const HOUR_MS = 3_600_000

/** The computers that have an older version at the moment, which doesn't know the newest kinds of records. */
const older = new Set<SyncedComputer>()
/**
 * Both computers run in one process and share the mocked module, so this tells it whose version
 * applies while a line is read.
 */
let inUse: SyncedComputer | undefined
vi.mock('@tesselwick/workspace/lib/records/format/record-schemas.ts', async (original) => {
  const actual = await original<typeof recordSchemas>()
  const readLogLine: typeof actual.readLogLine = (line) => {
    const record = actual.readLogLine(line)
    return inUse && older.has(inUse) && record?.t === 'sites' ? undefined : record
  }
  return { ...actual, readLogLine }
})

type Random = (below: number) => number
const randomFrom = (seed: number): Random => {
  const next = seededRandom(seed)
  return (below) => Math.floor(next() * below)
}

/** What people remember: their chats, and every word that they wrote. */
type Memory = { chats: Chat[]; words: string[] }

async function act(computer: SyncedComputer, { chats, words }: Memory, random: Random) {
  // For an empty list, random(0) is 0 and the result is undefined, which the callers take as
  // having none.
  const oneOf = <Each>(all: readonly Each[]): Each | undefined => all[random(all.length)]
  // The full stop ends the number, so that "word-1." isn't found within "word-10.". As push
  // returns the new length, one less is the place of the new word.
  const newWord = (kind = 'word') => words[words.push(`${kind}-${words.length}.`) - 1]!
  const aChat = async () => {
    const isHere = await Promise.all(chats.map(computer.hasChat))
    // One time in five, or if no chat has arrived here yet, a new chat begins. The shared list
    // numbers them, so two computers never choose the same name.
    const known = random(5) ? oneOf(chats.filter((_, index) => isHere[index])) : undefined
    return known ?? chats[chats.push(await computer.beginChat(`2026-07-03-chat-${chats.length}`)) - 1]!
  }
  const draft = oneOf(computer.drafts())
  const project = oneOf(computer.projects())
  const app = oneOf(await computer.apps())
  // Numbers from 0 to 13. Without a draft, each of them begins one. Otherwise 8 and 9 write in a
  // chat, and so do 11 without a project and 13 without an app.
  const choice = random(14)
  if (!draft || choice < 2) await computer.beginDraft(newWord())
  else if (choice < 6) await computer.writeOn(draft, newWord())
  else if (choice < 8) {
    const isCutOff = !random(4)
    await computer.send(draft, await aChat(), random(2) ? draft.words : `${draft.words} ${newWord()}`, isCutOff ? 1 + random(2) : 3)
    if (isCutOff) await computer.restart(() => {})
  } else if (choice === 10) {
    const word = newWord('instructions')
    // The word was remembered before it was known whether the project could be made, so it is
    // taken back if the name is in use.
    if (!computer.makeProject({ name: `${oneOf(['Trips', 'Garden'])!} of ${computer.name}`, instructions: word })) words.pop()
  } else if (choice === 11 && project) {
    if (random(3)) computer.changeProject(project.id, { instructions: `${project.instructions ?? ''} ${newWord('instructions')}` })
    else computer.changeProject(project.id, random(2) ? { color: 'red' } : { about: `${project.about ?? ''} ${newWord('about')}` })
  } else if (choice === 12 && !app) await computer.addApp('notes', newWord('guide'))
  else if (choice > 11 && app) {
    // New names aren't remembered as words, so the test doesn't notice if one of two renames is
    // lost.
    if (random(2)) await computer.renameApp(app.slug, `Notes ${words.length}`)
    else await computer.writeOnGuide(app.slug, newWord('guide'))
  } else {
    const chat = await aChat()
    await computer.say(chat, newWord())
    if (!older.has(computer)) await computer.visitSite(chat, `${words.length}.test`)
  }
}

test.for(Array.from({ length: LAST - FIRST + 1 }, (_, index) => FIRST + index))(
  'every word that people write at two computers can be found at both, whatever the sync service does (%i)',
  async (seed) => {
    // Everything draws from this one source, so an added or removed draw changes all that follows
    // for the same seed.
    const random = randomFrom(seed)
    const computers = [await createSyncedComputer('ann'), await createSyncedComputer('ben')] as const
    const folders = computers.map(({ rootDir }) => rootDir)
    const service = createSyncService({ folders, isDamageable: (name) => /(jsonl|md)$/.test(name), random })
    const memory: Memory = { chats: [], words: [] }
    const switchTo = (computer: SyncedComputer) => {
      inUse = computer
      computer.switchTo()
    }
    for (let step = 0; step < STEPS; step++) {
      const computer = computers[random(2)]!
      switchTo(computer)
      // Of 18 numbers, 0 to 11 let a person act, 12 to 15 bring files, 16 sets the clock between
      // two hours back and two hours ahead, and 17 restarts.
      const what = random(18)
      if (what < 12) await act(computer, memory, random)
      else if (what < 16) {
        service.bringSome()
        // The news about it may come late.
        if (random(4)) await computer.lookAround(memory.chats)
      } else if (what === 16) computer.clock.ahead = (random(5) - 2) * HOUR_MS
      else {
        if (random(3)) older.delete(computer)
        else older.add(computer)
        // One restart in four finds a damaged file, because only a 0 gets past the "or".
        await computer.restart(() => random(4) || service.damageOne(computer.rootDir))
      }
    }

    older.clear()
    // Looking around can write files again, which then need another round. The limit makes the
    // test fail if the computers never come to rest.
    for (let round = 0; service.bringAll(); round++) {
      expect(round).toBeLessThan(20)
      for (const computer of computers) {
        switchTo(computer)
        await computer.lookAround(memory.chats)
      }
    }
    // The first pass checks what the running app has taken in, the second what it finds when it
    // reads the folder anew.
    for (const when of ['at once', 'after a restart']) {
      for (const computer of computers) {
        switchTo(computer)
        if (when === 'after a restart') await computer.restart(() => {})
        const shown = await computer.shown()
        const isNamed = (file: string) => computer.logged.some((line) => line.includes(path.basename(file)))
        // Damage excuses a missing word only if the file had it before, and either the log names
        // that file or the damage wiped out the word itself.
        const isDamaged = (word: string) =>
          service.damages.some(({ after, before, file }) => before.includes(word) && (isNamed(file) || !after.includes(word)))
        const lost = memory.words.filter((word) => !shown.includes(word) && !isDamaged(word))
        expect([when, computer.name, lost, computer.errors]).toEqual([when, computer.name, [], []])
      }
    }
    for (const computer of computers) await computer.end()
  },
)
