/*
 * Upgrades workspaces written in three earlier forms and compares what the app then shows with
 * what the person had. Each test builds a computer in one form, may damage it, hold something back
 * or fake a full disk, and then launches one or more times. Some tests also read the record of
 * what was left behind, which has to be empty again once the obstacle is gone.
 */
import { hash } from 'node:crypto'
import { lstatSync, mkdirSync, readdirSync, readFileSync, rmdirSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { cutSettings, damageStore, holdBackStore, leaveScratch, takeNames } from '../../../tests/old-workspaces/damage.ts'
import { oldPerson } from '../../../tests/old-workspaces/person.ts'
import { makePicked } from '../../../tests/old-workspaces/picked.ts'
import { filesBelow, shownThings, thingsOf, type Form, type Things } from '../../../tests/old-workspaces/things.ts'
import { launchHere, oldComputer } from '../../../tests/old-workspaces/old-computer.ts'
import { readLeftBehind } from '../../upgrades/left-behind.ts'
import { bytesLacking } from '../workspaces/folder-checks/free-space.ts'
import { requestMove } from '../workspaces/opening/move.ts'
import { DEFAULT_WORKSPACE_ID } from '../workspaces/registry/registry.ts'
import { answerAboutRoom, upgradeProgress } from './upgrade-progress.ts'

// With `spy`, the real functions keep running until a test replaces a result, so only the test
// about missing room sees a full disk.
vi.mock('../workspaces/folder-checks/free-space.ts', { spy: true })

function computerWith(form: Form, chatCount?: number) {
  const computer = oldComputer(form, oldPerson(1, chatCount))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    computer.remove()
  })
  return {
    ...computer,
    // Starting a new process for each launch would take most of the time.
    launch: () => {
      // The launch runs in this process, so it has to find the old computer's variables in this
      // environment. The cleanup above takes them out again, even when a test fails.
      for (const [name, value] of Object.entries(computer.env)) vi.stubEnv(name, value)
      return launchHere(computer.deviceId)
    },
  }
}
const FORMS: Form[] = ['version-1', 'beta', 'picked']

test.each(FORMS)('everything that a person had is there after the upgrade from %s', async (form) => {
  const computer = computerWith(form)
  const [must, shown] = [thingsOf(computer.person, form), await shownThings(await computer.launch())]
  // Soft expectations let one run report every kind of thing that is missing. The match allows
  // extra things, but nothing the person had may be absent or different.
  for (const kind of Object.keys(must) as (keyof Things)[]) expect.soft(shown[kind], kind).toMatchObject(must[kind])
})

test.each(FORMS)('damage to a workspace of %s only affects what was damaged, and nothing is thrown away', async (form) => {
  const computer = computerWith(form, 14)
  const { base, person, place } = computer
  const { chats } = person
  // These calls return texts that must still be found at the end, so their results are collected.
  const written = [damageStore(chats[8], place), cutSettings(chats[11], place), ...takeNames(person, place)]
  leaveScratch(chats[13], place)

  const kept = await computer.launch()
  // Only the chat with the damaged store is exempt. The one whose settings were cut must still
  // show everything.
  const whole = Object.entries(thingsOf(person, form).chats).filter(([id]) => id !== chats[8].id)
  expect((await shownThings(kept)).chats).toMatchObject(Object.fromEntries(whole))
  // Compares whole contents wherever the files are now, so a file may be moved or renamed but not
  // shortened or merged.
  const held = new Set(filesBelow(base).map((file) => readFileSync(file, 'utf8')))
  const files = chats.flatMap(({ messages, output, work }) => [...work, ...output, ...messages.flatMap(({ sent }) => sent)])
  expect([...written, ...files.map(({ bytes }) => bytes)].filter((text) => !held.has(text))).toEqual([])

  await computer.launch()
  // Taken after the second launch, so it is the third that must change nothing, not even a
  // modification time.
  const before = standOf(kept.rootDir)
  await computer.launch()
  expect(standOf(kept.rootDir)).toEqual(before)
})

test('a workspace of version 1 that was moved before its upgrade was complete is upgraded in its new folder', async () => {
  const { base, launch, person, place } = computerWith('version-1', 3)
  // A folder where the second chat belongs keeps that chat from being upgraded, which leaves the
  // upgrade incomplete.
  const inTheWay = path.join(place.rootDir, '.tesselwick/chats', person.chats[1].id)
  mkdirSync(inTheWay, { recursive: true })
  const { machineDir } = await launch()
  expect(readLeftBehind(machineDir).left).toMatchObject([{ where: expect.stringContaining(person.chats[1].id) }])
  // This removes only an empty folder, so it would throw if the first launch had put anything
  // inside.
  rmdirSync(inTheWay)
  const to = path.join(base, 'Picked')
  mkdirSync(to)
  requestMove({ id: DEFAULT_WORKSPACE_ID, to, userDataDir: place.userDataDir })
  const kept = await launch()
  expect(kept.rootDir).toBe(to)
  expect((await shownThings(kept)).chats).toMatchObject(thingsOf(person, 'version-1').chats)
  expect(readLeftBehind(kept.machineDir).left).toEqual([])
})

test('what a sync service or a computer with the earlier version adds late is there from the next launch on', async () => {
  const { launch, person, place } = computerWith('picked', 5)
  const [late] = person.chats
  const arrive = holdBackStore(late, place)
  const kept = await launch()
  // The chat is already listed, but with nothing in it, until its store arrives.
  expect((await shownThings(kept)).chats[late.id]).toEqual({})
  arrive()
  const others = oldPerson(2, 4)
  makePicked(others, place)
  await launch()
  const { chats } = await shownThings(kept)
  const titles = [...person.chats, ...others.chats].map(({ id, title }) => [id, { title }])
  expect(chats).toMatchObject(Object.fromEntries(titles))
})

test.each(FORMS)(
  'without room for the chats of %s, nothing begins until the person answers, and they come once there is some',
  async (form) => {
    const { launch, person, place } = computerWith(form, 14)
    // The 5,000,000 bytes come back below as the "5MB" in the reason.
    const lacking = vi.mocked(bytesLacking).mockReturnValue(5_000_000)
    const folder = path.join(place.rootDir, { beta: 'chats', picked: '.tesselwick/chats', 'version-1': 'projects' }[form])
    const before = standOf(folder)
    // Not awaited here, because the launch doesn't finish until the question about room is
    // answered below.
    const launched = launch()
    await expect.poll(() => upgradeProgress()?.lacking).toMatchObject({ bytes: 5_000_000 })
    expect(standOf(folder)).toEqual(before)
    answerAboutRoom('without')
    const kept = await launched
    expect(readLeftBehind(kept.machineDir).left).toMatchObject([
      { name: 'Your earlier chats', reason: expect.stringContaining('Free up 5MB') },
    ])
    // Chats may be listed without contents, so only those that show something count.
    expect(Object.values((await shownThings(kept)).chats).filter((chat) => Object.keys(chat).length)).toEqual([])
    // Ends the faked shortage, so the next launch has room to bring the chats and their rights.
    lacking.mockReset()
    const { chats, chatRights } = thingsOf(person, form)
    expect(await shownThings(await launch())).toMatchObject({ chats, chatRights })
    expect(readLeftBehind(kept.machineDir).left).toEqual([])
  },
)

/** Every folder, and every file with its time and content. */
const standOf = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true }).map((entry) => {
    // The time is included so that rewriting a file with the same content also counts as a change.
    const place = path.join(entry.parentPath, entry.name)
    return entry.isFile() ? [place, lstatSync(place).mtimeMs, hash('sha256', readFileSync(place))] : place
  })
