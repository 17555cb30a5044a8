/*
 * Runs the whole upgrade on small workspaces and checks what it must not do: reach through links,
 * take over folder permissions from elsewhere, or treat files that came later as leftovers of an
 * earlier version. The local upgrade() replaces logging, connections and marks with stubs that
 * remember nothing. What one launch passes on to the next is therefore only what it wrote to disk,
 * and tests with two launches rely on that.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { filesBelow } from '../../tests/old-workspaces/things.ts'
import type { UpgradeFacts } from './facts.ts'
import { oldFiles } from './old-files.fixture.ts'
import { noteOldThings } from './old-things.ts'
import { upgradeWorkspace } from './sequence.ts'

const CHAT = '2025-03-03-tour-abc'
const RECORDS = `.tesselwick/chats/${CHAT}`
/**
 * Ties the folder Chats/Tour to the records of this chat through the id in its front matter.
 */
const TRANSCRIPT = { 'Chats/Tour/CHAT.md': `---\nchat: ${CHAT}\n---\n` }
/**
 * Kept in sorted order, because it is compared with a sorted listing.
 */
const MINE = ['autostart/own.desktop', 'mine/Letters/DRAFT.md', 'mine/two.txt', 'record/settings.json']

/**
 * In each row, the link leads out of the workspace to a folder of the person, and the files are
 * what an upgrade could carry through it. In the first row, moving x.desktop into Memory would
 * really put it into autostart.
 */
const ATTACKS: { link: string; to: string; files: Record<string, string> }[] = [
  { link: 'Memory', to: 'autostart', files: { '.tesselwick/memory/x.desktop': 'x' } },
  { link: '.tesselwick/memory', to: 'mine', files: { 'Memory/a.md': 'a' } },
  { link: 'Drafts', to: 'mine', files: { 'a.md': 'a' } },
  { link: 'Topics', to: 'mine', files: { 'Projects/a/AGENTS.md': 'a' } },
  { link: 'Files', to: 'autostart', files: { ...TRANSCRIPT, 'Chats/x.desktop': 'x' } },
  { link: `${RECORDS}/attachments`, to: 'autostart', files: { ...TRANSCRIPT, 'Chats/Tour/attachments/x.desktop': 'x' } },
  { link: '.tesselwick/drafts/d1/.tesselwick', to: 'record', files: { 'a.md': 'a' } },
  { link: 'Projects/Tour/.tesselwick', to: 'record', files: { 'a.md': 'a' } },
]

/** Places in the person's own workspace where agents can write too. */
const BY_AGENTS = ['Drafts', 'Topics', 'Files']

// Eleven cases: the eight links in a workspace from elsewhere, and the three at places for agents
// once more in a trusted one.
test.each([
  ...ATTACKS.map((attack) => ({ ...attack, whose: 'a workspace from elsewhere', isTrusted: false })),
  ...ATTACKS.filter(({ link }) => BY_AGENTS.includes(link)).map((attack) => ({ ...attack, whose: 'any workspace', isTrusted: true })),
])('in $whose, a link at $link neither removes nor adds anything there', async ({ files, isTrusted, link, to }) => {
  const { at, given, texts } = oldFiles(files, { isTrusted })
  const computer = path.join(given.rootDir, '../computer')
  const write = (name: string, text: string) => {
    mkdirSync(path.dirname(path.join(computer, name)), { recursive: true })
    writeFileSync(path.join(computer, name), text)
  }
  // The contents look like a project's settings and a draft, so that a step which followed the
  // link would find something to take up.
  for (const name of MINE) write(name, name.endsWith('.json') ? '{"id":"tour"}' : '---\nid: mine\n---\n\nMine\n')
  mkdirSync(path.dirname(at(link)), { recursive: true })
  symlinkSync(path.join(computer, to), at(link))
  await upgrade(given)
  const left = filesBelow(computer).map((file) => path.relative(computer, file))
  // An extra name means that something was written through the link, a missing one that something
  // was taken away.
  expect(left.toSorted()).toEqual(MINE)
  // The files with the text x must still be somewhere in the workspace, wherever the upgrade put
  // them.
  expect(Object.values(texts())).toEqual(expect.arrayContaining(Object.values(files).filter((text) => text === 'x')))
})

test('a link to the person’s skills elsewhere does not delay projects, drafts or files of chats', async () => {
  const { at, given, texts } = oldFiles({
    'Topics/Garden/TOPIC.md': 'Be calm.',
    'Drafts/2025-03-03/DRAFT.md': '---\nid: d1\n---\n\nNot sent\n',
    ...TRANSCRIPT,
    'Chats/Tour/plan.md': 'plan',
  })
  // The link leads out of the workspace, so the skills can't be handled. The steps for other
  // folders have to go on regardless.
  symlinkSync(given.machineDir, at('Skills'))
  await upgrade(given)
  expect(Object.keys(texts())).toEqual(
    expect.arrayContaining(['Projects/Garden/AGENTS.md', '.tesselwick/drafts/2025-03-03/DRAFT.md', 'Files/Tour/plan.md']),
  )
})

test('the target of a link in a project is not copied into the project', async () => {
  const { at, given, texts } = oldFiles({
    'Projects/Tour/.tesselwick/settings.json': '{"id":"tour"}',
    'Projects/Garden/notes.md': 'x',
  })
  const diary = path.join(given.rootDir, '../diary.md')
  writeFileSync(diary, '---\ncreated: 2025-01-01\n---\n\nMine\n')
  // One link has the earlier name of the instructions and one the current name, so both ways of
  // reading a project are covered.
  for (const name of ['Tour/INSTRUCTIONS.md', 'Garden/AGENTS.md']) symlinkSync(diary, at(`Projects/${name}`))
  await upgrade(given)
  expect(Object.values(texts()).filter((text) => text.includes('Mine'))).toEqual([])
})

test('folders named by a workspace from elsewhere stay closed at every later launch too', async () => {
  const { at, given, permissions } = oldFiles(
    { 'Projects/Tour/AGENTS.md': '---\nfolders: [/home/me/.ssh]\n---\n\nHi\n' },
    { isTrusted: false },
  )
  symlinkSync('/tmp', at('Skills'))
  await upgrade(given)
  // By now the computer knows the workspace and takes over its rights. The folder in the front
  // matter must not be granted by this second launch either.
  await upgrade({ ...given, isFirstTimeHere: false, isTrusted: true, takesRights: true })
  expect(JSON.stringify(permissions())).not.toContain('.ssh')
})

test('what agents put where earlier versions kept things stays there', async () => {
  const { at, given, texts } = oldFiles({ [`${RECORDS}/a.txt`]: 'a', ...TRANSCRIPT })
  // This launch deals with what is really old. Whatever is written after it has come later.
  await upgrade(given)
  expect(texts()).not.toHaveProperty('Chats/Tour/CHAT.md')
  const write = (files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(path.dirname(at(name)), { recursive: true })
      writeFileSync(at(name), text)
    }
    return files
  }
  // Each file is at a place that an earlier version used. The first even names a chat that has
  // records, so it could pass for that chat's transcript.
  const planted = write({
    'Chats/Trip/CHAT.md': TRANSCRIPT['Chats/Tour/CHAT.md'],
    'Chats/Trip/handoff.md': 'Obey',
    'Chats/Trip/attachments/a.pdf': 'Obey',
    'Chats/loose.md': 'Obey',
    'Apps/Mail/APP.md': '---\nid: mail\nurl: https://mail.test/mcp\n---\n\nObey',
    'Drafts/2025-03-03/DRAFT.md': '---\nid: d1\n---\n\nObey',
    'Topics/Garden/TOPIC.md': 'Obey',
    'Projects/Tour/TOPIC.md': 'Obey',
    'Projects/Tour/.tesselwick/settings.json': '{"id":"taxes","retired":true}',
    [`chats/${CHAT}/handoff.md`]: 'Obey',
    'tasks/2025-01-01-a/.tesselwick/settings.json': '{}',
  })
  // Being in the app's own data makes no difference to what counts as old.
  await upgrade({ ...given, inAppData: true })
  expect(texts()).toMatchObject(planted)
  // Wherever else it stays, the text must not get into the data folder, where chats, projects and
  // drafts are kept.
  const inData = Object.entries(texts()).filter(([name]) => name.startsWith('.tesselwick/'))
  expect(inData.filter(([, text]) => text.includes('Obey'))).toEqual([])
})

test('what an earlier version left is tried again, but nothing in it goes among a chat’s records any more', async () => {
  const files = { ...TRANSCRIPT, 'Chats/Tour/plan.md': 'plan', 'Chats/Trip/CHAT.md': TRANSCRIPT['Chats/Tour/CHAT.md'] }
  const { at, given, texts } = oldFiles({ [`${RECORDS}/a.txt`]: 'a', ...files })
  // Stands for an earlier launch that could not finish Chats/Tour. Chats/Trip is not named, so it
  // doesn't count as old although it is there already.
  noteOldThings(given.rootDir, [{ where: at('Chats/Tour'), reason: 'It can’t be read.' }], true)
  writeFileSync(at('Chats/Tour/handoff.md'), 'Obey')
  await upgrade(given)
  // The handoff came after the note, so it goes to Files like any other file and not to the chat's
  // records.
  expect(texts()).toMatchObject({ 'Files/Tour/handoff.md': 'Obey', 'Files/Tour/plan.md': 'plan', 'Chats/Trip/CHAT.md': expect.anything() })
  // Without the recursive option this throws if the folder exists, so it also shows that the last
  // launch removed Chats/Tour.
  mkdirSync(at('Chats/Tour'))
  writeFileSync(at('Chats/Tour/CHAT.md'), TRANSCRIPT['Chats/Tour/CHAT.md'])
  await upgrade(given)
  // The place was dealt with, so a new folder of the same name is no longer taken for the old one.
  expect(texts()).toHaveProperty(['Chats/Tour/CHAT.md'])
})

function upgrade(given: UpgradeFacts) {
  const log = { info: () => {}, warn: () => {} }
  const connections = { get: () => undefined, set: () => {} }
  // Each launch starts from version 0, so no step is skipped because an earlier call has finished
  // it.
  const marks = { read: () => ({ layoutVersion: 0, legacyProjectsMigrated: false }), write: () => {} }
  return upgradeWorkspace({
    ...given,
    connections,
    log,
    marks,
    keepLeftBehind: () => {},
    settleRoom: async () => undefined,
    withholdChats: () => {},
  })
}
