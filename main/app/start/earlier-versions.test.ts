import { readFileSync, statSync } from 'node:fs'
import { expect, onTestFinished, test } from 'vitest'
import { cutSettings, damageStore, holdBackStore, leaveScratch, takeNames } from '../../../tests/old-workspaces/damage.ts'
import { oldPerson } from '../../../tests/old-workspaces/person.ts'
import { makePicked } from '../../../tests/old-workspaces/picked.ts'
import { filesBelow, shownThings, thingsOf, type Form, type Things } from '../../../tests/old-workspaces/things.ts'
import { oldComputer } from '../../../tests/old-workspaces/old-computer.ts'

function computerWith(form: Form, chatCount?: number) {
  const computer = oldComputer(form, oldPerson(1, chatCount))
  onTestFinished(computer.remove)
  return {
    ...computer,
    launch: async () => {
      const kept = await computer.launch()
      if (!kept) throw new Error('The launch ended early')
      return kept
    },
  }
}
const FORMS: Form[] = ['version-1', 'beta', 'picked']

test.each(FORMS)('what a person had is there after the upgrade from %s', async (form) => {
  const computer = computerWith(form)
  const [must, shown] = [thingsOf(computer.person, form), await shownThings(await computer.launch())]
  for (const kind of Object.keys(must) as (keyof Things)[]) expect.soft(shown[kind], kind).toMatchObject(must[kind])
})

test.each(FORMS)('damage to a workspace of %s costs what was damaged, and nothing of that is thrown away', async (form) => {
  const computer = computerWith(form, 14)
  const { base, person, place } = computer
  const { chats } = person
  const written = [damageStore(chats[8], place), cutSettings(chats[11], place), ...takeNames(person, place)]
  leaveScratch(chats[13], place)

  const kept = await computer.launch()
  // A task of 1.x whose settings can't be read may be something else.
  const lost = new Set([chats[8], ...(form === 'version-1' ? [chats[11]] : [])].map(({ id }) => id))
  const whole = Object.entries(thingsOf(person, form).chats).filter(([id]) => !lost.has(id))
  expect((await shownThings(kept)).chats).toMatchObject(Object.fromEntries(whole))
  const held = new Set(filesBelow(base).map((file) => readFileSync(file, 'utf8')))
  const files = chats.flatMap(({ messages, output, work }) => [...work, ...output, ...messages.flatMap(({ sent }) => sent)])
  expect([...written, ...files.map(({ bytes }) => bytes)].filter((text) => !held.has(text))).toEqual([])

  await computer.launch()
  const before = stampsBelow(kept.rootDir)
  await computer.launch()
  expect(stampsBelow(kept.rootDir)).toEqual(before)
})

test('what a sync service brings late, or a computer that still has the earlier version, is there from the next launch on', async () => {
  const { launch, person, place } = computerWith('picked', 5)
  const [late] = person.chats
  const arrive = holdBackStore(late, place)
  const kept = await launch()
  expect((await shownThings(kept)).chats[late.id]).toEqual({})
  arrive()
  const others = oldPerson(2, 4)
  makePicked(others, place)
  await launch()
  const { chats } = await shownThings(kept)
  const titles = [...person.chats, ...others.chats].map(({ id, title }) => [id, { title }])
  expect(chats).toMatchObject(Object.fromEntries(titles))
})

const stampsBelow = (folder: string) => Object.fromEntries(filesBelow(folder).map((file) => [file, statSync(file).mtimeMs]))
