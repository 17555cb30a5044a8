/*
 * Checks what the saved permissions of the person and of a chat open to an agent, from the
 * settings file to the texts shown on a refusal. The tests put settings in place through
 * createChatDisk, disk.set or the functions that change them, and take the rules from
 * disk.layout(). They pass these to reachOf for a level, to folderAsk for the folder to request or
 * to ruleRefusal for a message. Rules are fetched again after a change, because the level is
 * worked out from the rules passed in.
 */
import fs, { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import path from 'node:path'
import type { Level, PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { publisher } from '../base/publisher.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { listProjects } from '../projects/projects/read-projects.ts'
import { chat, CHAT, createChatDisk, grant, rule } from '../shell/file-system/chat-disk.fixture.ts'
import { withFolderLevel, withPlaceLevel } from './folder-level.ts'
import { addGrant, chatGrants, letAskAgain, removeGrant, setDenied } from './grants/chat-grants.ts'
import { folderReach } from './grants/folder-reach.ts'
import { filedProjectFolder, projectOfChat, projectsWithFolders } from './grants/project-folders.ts'
import { folderAsk, ruleRefusal } from './rules/folder-refusals.ts'
import { reachOf } from './rules/reach.ts'
import {
  forgetChatPermissions,
  permissionsFileIn,
  readPermissionSettings,
  resetPermissionSettings,
  updatePermissionSettings,
} from './settings.ts'
import { view } from './settings-view.ts'
import { endedBy, withoutClosing } from './undo-closing.ts'

test('unreadable settings open nothing, leave projects without their folders, and are set aside by a reset', async () => {
  const disk = createChatDisk()
  const file = permissionsFileIn(disk.machineDir)
  mkdirSync(path.join(getWorkspaceConfig().rootDir, 'Projects/Garden'), { recursive: true })
  expect(view(readPermissionSettings()).untouched).toBe(true)
  // The first text is cut off and isn't JSON; the second is valid JSON, but folders is an object
  // where a list is expected. Both have to count as unreadable and not as settings without
  // entries, or folders that the person closed would fall back to the defaults.
  for (const damaged of ['{"folders": [', '{"folders": {"0": 1}}']) {
    writeFileSync(file, damaged)
    await expect(disk.layout()).rejects.toThrow('nothing is open to the agent')
    expect(await listProjects()).toMatchObject([{ name: 'Garden', hasUnknownFolders: true }])
    await expect(updatePermissionSettings((settings) => settings)).rejects.toThrow('read')
    // The failed update must leave the damaged text as it was, so that only an explicit reset
    // moves it aside and what the person had set isn't overwritten.
    expect(disk.read(file)).toBe(damaged)
    await resetPermissionSettings()
    expect(readPermissionSettings().folders).toEqual([])
  }
  expect(readdirSync(disk.machineDir).filter((name) => name.includes('.unreadable-')).length).toBeGreaterThan(0)
})

test('the settings are read only when they have changed, and every change counts at once', async () => {
  const file = permissionsFileIn(createChatDisk().machineDir)
  const closed = (number: number) => JSON.stringify({ folders: [{ path: `/Closed ${number}`, level: 'never' }] })
  // All of the same length, and too quick for the disk's clock.
  for (let number = 100; number < 200; number++) {
    writeFileSync(file, closed(number))
    expect(readPermissionSettings().folders[0]?.path).toBe(`/Closed ${number}`)
  }
  // toBe compares identity: two reads in a row return the same object only once the settings are
  // kept in memory. That may not be so directly after a write, so this waits for it, and the write
  // that follows then tests that a kept copy is dropped.
  await vi.waitFor(() => expect(readPermissionSettings()).toBe(readPermissionSettings()))
  writeFileSync(file, closed(200))
  expect(readPermissionSettings().folders[0]?.path).toBe('/Closed 200')
})

test('a chat’s permissions are added, removed and reported to its readers', async () => {
  const disk = createChatDisk()
  const told: string[] = []
  const stop = publisher.subscribe('record.changed', ({ id, kind }) => told.push(`${id} ${kind}`))
  const folder = disk.at('Reports')
  const [first, second] = [await addGrant(CHAT, { path: folder, source: 'card' }), await addGrant(CHAT, { path: folder, source: 'card' })]
  expect(second).toEqual(first)
  await expect(addGrant(CHAT, { path: 'Reports', source: 'card' })).rejects.toThrow('no absolute path')
  // The layout is read anew on each call, so one path shows the effect of each step: the denial
  // outranks the grant without deleting it, and lifting the denial brings back 'allow'.
  const changed = async () => reachOf((await disk.layout()).rules, path.join(folder, 'a'), 'write').level
  expect(await changed()).toBe('allow')
  await setDenied(CHAT, 'folder', folder, true)
  expect(await changed()).toBe('never')
  await setDenied(CHAT, 'folder', folder, false)
  expect(await changed()).toBe('allow')
  expect(view(readPermissionSettings()).given).toEqual([{ chatId: CHAT, isFile: false, path: folder }])
  await removeGrant(CHAT, folder)
  expect(await changed()).toBe('ask')
  await forgetChatPermissions(CHAT)
  expect([chatGrants(CHAT), readPermissionSettings().chats]).toEqual([[], {}])
  stop()
  expect(new Set(told)).toEqual(new Set([`${CHAT} settings`]))
})

test('"Not now" applies where the settings ask, even inside a folder that they open', async () => {
  const disk = createChatDisk()
  const denied = ['Open', 'Open/Asks', 'Open/Fine'].map((name) => disk.at(name))
  disk.set({
    ...chat({ denials: denied.map((target) => ({ kind: 'folder', target, deniedAt: '2026-01-01T00:00:00.000Z' })) }),
    folders: [rule(disk.at('Open'), 'allow'), rule(disk.at('Open/Asks'), 'ask')],
  })
  mkdirSync(disk.at('Open/Asks'), { recursive: true })
  const { rules } = await disk.layout()
  // All three folders were refused in the chat, but only Open/Asks is one where the settings ask,
  // so only there the refusal counts. Open is allowed by its own rule, and Open/Fine inherits
  // that, so both stay 'allow'.
  expect(denied.map((folder) => reachOf(rules, folder, 'write').level)).toEqual(['allow', 'never', 'allow'])
})

test('the person’s next message lets the agent ask again after "Not now", also inside a folder that was allowed', async () => {
  const disk = createChatDisk({ dangerouslyAllowEveryFolder: true })
  const [reports, taxes] = ['Reports', 'Reports/Taxes'].map((name) => disk.at(name))
  mkdirSync(path.join(taxes, '2024'), { recursive: true })
  await addGrant(CHAT, { path: reports, source: 'card' })
  await setDenied(CHAT, 'folder', taxes, true)
  const [file, spell] = [path.join(taxes, '2024/a.txt'), (hostPath: string) => path.relative(disk.home, hostPath)]
  const found = async () => {
    const { rules } = await disk.layout()
    const asked = folderAsk({ hostPath: path.dirname(file), rules, shown: spell })
    return [
      reachOf(rules, file, 'read').level,
      'folder' in asked ? asked.folder : asked,
      ruleRefusal({ hostPath: file, op: 'read', rules, spell }),
    ]
  }
  expect(await found()).toEqual([
    'never',
    expect.objectContaining({ why: expect.stringMatching(/Or attach it with “Add a folder”\.$/) }),
    expect.stringContaining('Ask again only after their next message'),
  ])
  // The refusal isn't forgotten: the level becomes 'ask', not the 'allow' that the grant for
  // Reports around it would give, and the folder can be asked for again. A new refusal then closes
  // it once more.
  await letAskAgain(CHAT)
  expect(await found()).toEqual(['ask', path.dirname(file), expect.stringContaining('only if their latest message wants it')])
  await setDenied(CHAT, 'folder', taxes, true)
  expect((await found())[0]).toBe('never')

  await letAskAgain(CHAT)
  await updatePermissionSettings((settings) => withFolderLevel(settings, reports, 'never'))
  expect((await found())[0]).toBe('never')
})

test('a folder is asked for as it is on disk, whose name may have its accents apart, and stays closed if it is', async () => {
  const disk = createChatDisk()
  // typed holds ü as one character, and there holds it as u with a separate accent. Only the
  // second folder is created, so the two strings differ although they look the same.
  const [typed, there] = ['NFC', 'NFD'].map((form) => disk.at('Documents/Bücher'.normalize(form)))
  mkdirSync(path.join(there, 'Romane'), { recursive: true })
  const spell = (hostPath: string) => hostPath
  const asked = async (below: string) => {
    const { rules } = await disk.layout()
    return folderAsk({ hostPath: typed + below, rules, shown: spell })
  }
  // Though the question uses the typed spelling, the answers carry the one on disk. For a.txt,
  // which doesn't exist, the folder around it is asked for.
  expect([await asked(''), await asked('/Romane'), await asked('/a.txt')]).toEqual(
    [there, `${there}/Romane`, there].map((folder) => ({ allowed: false, folder })),
  )
  const { rules } = await disk.layout()
  expect(ruleRefusal({ hostPath: `${typed}/a.txt`, op: 'write', rules, spell, onDisk: true })).toContain(`Ask for ${JSON.stringify(there)}`)
  await updatePermissionSettings((settings) => withFolderLevel(settings, there, 'never'))
  expect(await asked('/Romane')).toMatchObject({ refusal: expect.stringContaining('is closed') })
  // What is open on disk opens nothing beside it.
  await updatePermissionSettings((settings) => withFolderLevel(settings, there, 'allow'))
  // A closed folder also closes the other spelling, but an open one doesn't open it. Otherwise a
  // yes for one folder could reach a different one beside it.
  const opened = await disk.layout()
  expect(ruleRefusal({ hostPath: `${typed}/a.txt`, op: 'write', rules: opened.rules, spell })).toBeDefined()
})

test('closing a folder removes what chats were given in it, and a setting for the folder itself has priority', async () => {
  const disk = createChatDisk()
  const names = ['Documents', 'Documents/Choir', 'Papers/Lease', '.password-store', '.thunderbird']
  // Papers is a link to Documents, so the grant for Papers/Lease counts as one for Documents/Lease
  // and has to go when Documents is closed.
  symlinkSync(disk.at('Documents'), disk.at('Papers'))
  disk.set(chat({ grants: names.map((name) => grant(disk.at(name))) }))
  const levels = async () => {
    const { rules } = await disk.layout()
    return ['Documents', 'Documents/Choir', 'Documents/Lease', '.password-store', '.thunderbird', '.ssh'].map((name) =>
      ['read', 'write'].map((op) => reachOf(rules, disk.at(name, 'a'), op as 'read').level).join(),
    )
  }
  const closed = 'never,never'
  // The grants open Documents and the two folders in it, but not .password-store and .thunderbird,
  // which are closed by default. .ssh has no grant and asks.
  expect(await levels()).toEqual([...Array<string>(3).fill('allow,allow'), closed, closed, 'ask,ask'])
  await updatePermissionSettings((settings) => withFolderLevel(settings, disk.at('Documents'), 'never'))
  expect(await levels()).toEqual([...Array<string>(5).fill(closed), 'ask,ask'])
  expect(chatGrants(CHAT).map(({ path: given }) => given)).toEqual(['.password-store', '.thunderbird'].map((name) => disk.at(name)))

  await updatePermissionSettings((settings) => {
    const asking = ['.thunderbird', '.ssh'].reduce((changed, name) => withFolderLevel(changed, disk.at(name), 'ask'), settings)
    return { ...withPlaceLevel(asking, 'documents', 'readOnly'), dangerouslyAllowEveryFolder: true }
  })
  // Documents is now read-only, as the level of the place counts instead of the earlier 'never'.
  // The chosen 'ask' for .thunderbird lifts its default closing, so the grant kept for it takes
  // effect; .ssh has the same level but no grant, so it asks even with the switch on.
  expect(await levels()).toEqual([...Array<string>(3).fill('allow,never'), closed, 'allow,allow', 'ask,ask'])
})

test('closing a place ends what projects had in it, except where a folder has an open level of its own, and can be undone', async () => {
  const disk = createChatDisk()
  const [taxes, choir, music, songs] = ['Documents/Taxes', 'Documents/Choir', 'Music', 'Songs'].map((name) => disk.at(name))
  const projects = { p1: { folders: [taxes, choir, music].map((folder) => ({ path: folder, addedAt: '2026-01-01T00:00:00.000Z' })) } }
  disk.set({ ...chat({ grants: [grant(taxes)] }), folders: [rule(choir, 'allow')], projects })
  const before = readPermissionSettings()
  const after = await updatePermissionSettings((settings) => withPlaceLevel(settings, 'documents', 'never'))
  // Taxes loses both the chat's grant and its entry in the project. Choir keeps its entry because
  // of its own 'allow', Music lies outside the place, and the folder levels don't change.
  expect([after.chats, after.projects.p1.folders.map((folder) => folder.path), after.folders]).toEqual([{}, [choir, music], before.folders])
  expect(endedBy({ after, before })).toEqual([taxes])

  // This change comes between closing and undoing. withoutClosing works on the current settings
  // and doesn't simply return to before, so Songs stays closed.
  await updatePermissionSettings((settings) => withFolderLevel(settings, songs, 'never'))
  const undone = await updatePermissionSettings((settings) => withoutClosing(settings, { after, before }))
  expect(undone.folders.map((folder) => folder.path)).toEqual([choir, songs])
  expect([undone.chats, undone.places, new Set(undone.projects.p1.folders)]).toEqual([
    before.chats,
    before.places,
    new Set(before.projects.p1.folders),
  ])
})

test('undoing a closing keeps the levels that the person has chosen for the same places since', async () => {
  const disk = createChatDisk()
  const music = disk.at('Music')
  const level = (of: PermissionSettings, chosen: Level) => withPlaceLevel(withFolderLevel(of, music, chosen), 'documents', chosen)
  disk.set({ folders: [rule(music, 'allow')], places: { documents: 'allow' } })
  const before = readPermissionSettings()
  const after = level(before, 'never')
  // The closing changed both levels from 'allow' to 'never', and the person then chose 'ask'. As
  // the current level is no longer the 'never' that the closing left, the undo keeps 'ask' and
  // doesn't bring back 'allow'.
  const undone = withoutClosing(level(after, 'ask'), { after, before })
  expect([undone.places, undone.folders.map((folder) => folder.level)]).toEqual([{ documents: 'ask' }, ['ask']])
})

test('sign-in data stays closed, wherever a system stores it, even if no other folder asks', async () => {
  const disk = createChatDisk({ dangerouslyAllowEveryFolder: true })
  const { rules } = await disk.layout()
  // Browser profiles are recognised also below the folders of packaged apps and in the cache, and
  // stay 'never'. Tokens and credentials ask although the switch is on, while the cache of pip
  // opens. The name is compared too, so that a failure tells which path it is about.
  for (const [name, level] of [
    ['snap/firefox/common/.mozilla/firefox/one.default/logins.json', 'never'],
    ['.var/app/com.google.Chrome/config/google-chrome/Default/Cookies', 'never'],
    ['.cache/mozilla/firefox/one.default/cache2/entries/A', 'never'],
    ['.thunderbird/one.default/key4.db', 'never'],
    ['.cargo/credentials.toml', 'ask'],
    ['.cache/huggingface/token', 'ask'],
    ['.cache/pip/a', 'allow'],
  ])
    expect([name, reachOf(rules, disk.at(name), 'read').level]).toEqual([name, level])
})

test('no agent can change what terminals and other programs run, even in the caches, which can be read', async () => {
  const disk = createChatDisk()
  const { rules } = await disk.layout()
  // .cache/zcompdump is a script that zsh can load when a terminal starts, so a change to it would
  // run there. Writing gives 'never' and not 'ask', so the agent can't request it either, and pip
  // shows that this holds for other files in the cache.
  for (const [name, read, write] of [
    ['.bashrc.d/path', 'never', 'never'],
    ['.cache/zcompdump', 'allow', 'never'],
    ['.cache/pip/a', 'allow', 'never'],
  ])
    expect([name, ...(['read', 'write'] as const).map((op) => reachOf(rules, disk.at(name), op).level)]).toEqual([name, read, write])
})

test('hidden files in the home folder need a question, except for what programs need, and no switch opens them for changes', async () => {
  const disk = createChatDisk()
  const levels = async (...names: string[]) => {
    const { rules } = await disk.layout()
    return names.map((name) => ['read', 'write'].map((op) => reachOf(rules, disk.at(name), op as 'read').level).join())
  }
  const [asking, readable] = ['ask,ask', 'allow,ask']
  const hidden = ['.editor/state', '.editorrc', '.m2/settings.xml', '.bash_history']
  // These can be read without a question although their paths have a hidden part. The exception is
  // narrow: .m2/repository is open, but .m2/settings.xml beside it still asks.
  const needed = ['.cargo/bin/cargo', '.m2/repository/a.jar', '.gitconfig', 'notes/.env']
  expect(await levels(...hidden, ...needed)).toEqual([...hidden.map(() => asking), ...needed.map(() => readable)])
  // A hidden folder on PATH becomes readable, since programs are run from it, but only that
  // folder: .tool/login next to bin still asks. The variable counts because levels reads the
  // layout on each call, after it is set.
  vi.stubEnv('PATH', `${disk.at('.tool/bin')}:/usr/bin`)
  expect(await levels('.tool/bin/run', '.tool/login')).toEqual([readable, asking])
  vi.unstubAllEnvs()

  disk.set({ dangerouslyAllowEveryFolder: true })
  expect(await levels('.editor/state', '.cargo/config.toml', '.claude.json')).toEqual([readable, readable, asking])
  // Files of other apps are closed, but the chat keeps what it was given by name.
  disk.set({
    ...chat({ grants: [grant(disk.at('.dotfiles')), grant(disk.at('.editorrc'), { kind: 'file' })] }),
    places: { appFiles: 'never' },
  })
  // .editor/state closes with appFiles, while the two granted paths stay open for writing too, and
  // .cargo is still readable because programs need it.
  expect(await levels('.editor/state', '.dotfiles/a', '.editorrc', '.cargo/a')).toEqual([
    'never,never',
    'allow,allow',
    'allow,allow',
    readable,
  ])
})

test('the folders of a chat, in the order in which it is told about them', async () => {
  const disk = createChatDisk()
  const [older, newer, shared, open, gone] = ['Older', 'Newer', 'Shared', 'Open', 'Gone'].map((name) => disk.at(name)) as [
    string,
    string,
    string,
    string,
    string,
  ]
  for (const folder of [older, newer, shared, open, disk.at('Desktop')]) mkdirSync(folder)
  onTestFinished(projectOfChat.from(async () => ({ id: 'p1', name: 'Garden' })).give())
  disk.set({
    ...chat({
      grants: [
        grant(newer, { grantedAt: '2026-02-02T00:00:00.000Z' }),
        grant(disk.at('one.txt'), { kind: 'file' }),
        grant(older),
        grant(shared, { grantedAt: '2026-03-03T00:00:00.000Z' }),
      ],
    }),
    folders: [rule(open, 'allow'), rule(gone, 'allow')],
    places: { desktop: 'allow' },
    projects: { p1: { folders: [shared, gone, older].map((folder) => ({ path: folder, addedAt: '2026-01-01T00:00:00.000Z' })) } },
  })

  const reach = await folderReach(CHAT)
  const standing = [disk.home, disk.at('Tesselwick')]
  // Home and Tesselwick come first, then the chat's grants by date and not in the order stored,
  // then what the settings open. Shared and Older are also in the project but appear once. one.txt
  // is missing because its grant is for a single file, and Gone because it isn't on disk.
  expect(Object.keys(reach)).toEqual([...standing, older, newer, shared, open, disk.at('Desktop')])
  expect([reach[disk.home]?.access, reach[older]]).toEqual(['read-only', { access: 'read-write', id: `grant:${older}`, path: older }])
  expect(Object.keys(await folderReach(WINDOW_ID))).toEqual(standing)
  expect(await filedProjectFolder(CHAT)).toBe(disk.at('Tesselwick/Projects/Garden'))
  expect(projectsWithFolders(readPermissionSettings().projects, 'p1', [], new Date())).toEqual({})
})

test('a card asks for the folder that the agent named, or for one that the person knows, and not for one that is too large', async () => {
  const disk = createChatDisk({ places: { downloads: 'never' } })
  mkdirSync(disk.at('Documents/Reports/2024'), { recursive: true })
  disk.write(disk.at('Documents/Reports/2024/q1.md'), '')
  for (const name of ['.config/editor/state', '.editor/state/deep']) mkdirSync(disk.at(name), { recursive: true })
  mkdirSync(disk.at('.ssh'))
  disk.write(disk.at('.editorrc'), '')
  mkdirSync(disk.at('Tesselwick/Files'), { recursive: true })
  symlinkSync(disk.at('Documents/Reports/2024'), disk.at('Tesselwick/Files/year'))
  symlinkSync(disk.at('.password-store'), disk.at('Notes'))
  const { rules } = await disk.layout()
  const shown = (hostPath: string) => JSON.stringify(path.relative(disk.home, hostPath) || '~')
  // Reduces an answer to one string: the folder to ask for, else the reason, else 'open'. The
  // reason is why if there is one, and the refusal text if not.
  const asked = (name: string) => {
    const answer = folderAsk({ hostPath: disk.at(name), rules, shown })
    if ('folder' in answer) return path.relative(disk.home, answer.folder)
    return 'refusal' in answer ? (answer.why ?? answer.refusal) : 'open'
  }
  // An existing folder that is named itself is asked for as it is, while a file or a missing path
  // may lead further up: 2024/q1.md and 2025 both give Documents/Reports. Where only the home
  // folder would be left, as for new.txt, there is a refusal. Links are followed, so Notes is
  // treated as .password-store.
  expect(
    Object.fromEntries(
      [
        'Documents/Reports/2024',
        'Documents/Reports/2024/q1.md',
        'Documents/Reports/2025',
        'Documents',
        '.ssh/keys',
        '.config/editor/state',
        '.editor/state/deep',
        '.editorrc',
        '.newrc',
        'new',
        'new/2026/a.pdf',
        'new.txt',
        'bin/x',
        'node_modules',
        '.tesselwick',
        '.bashrc',
        'Downloads/x',
        'Tesselwick/x',
        'Tesselwick/Files/year',
        'Notes',
      ].map((name) => [name, asked(name)]),
    ),
  ).toEqual({
    'Documents/Reports/2024': 'Documents/Reports/2024',
    'Documents/Reports/2024/q1.md': 'Documents/Reports',
    'Documents/Reports/2025': 'Documents/Reports',
    Documents: 'Documents',
    '.ssh/keys': '.ssh',
    '.config/editor/state': '.config/editor/state',
    '.editor/state/deep': '.editor/state/deep',
    '.editorrc': '.editorrc',
    '.newrc': 'Tesselwick never asks for your whole home folder or a whole disk.',
    new: 'new',
    'new/2026/a.pdf': 'new',
    'new.txt': 'Tesselwick never asks for your whole home folder or a whole disk.',
    'bin/x': 'Tesselwick never asks for your whole home folder or a whole disk.',
    node_modules: 'Tesselwick never asks for your whole home folder or a whole disk.',
    '.tesselwick': "That's where Tesselwick keeps its own data.",
    '.bashrc': 'That file runs every time you log in, so Tesselwick never changes it.',
    'Downloads/x': 'You turned off Downloads in Settings.',
    'Tesselwick/x': 'open',
    'Tesselwick/Files/year': 'Documents/Reports/2024',
    Notes: 'You turned off .password-store in Settings.',
  })
  const spell = (hostPath: string) => path.relative(disk.home, hostPath)
  const note = (name: string, given = rules) => ruleRefusal({ hostPath: disk.at(name), op: 'write', rules: given, spell })
  expect(note('Documents/notes.md')).toBe(
    '"Documents/notes.md" needs the person\'s yes first. Ask for "Documents" with ask_permission, and don\'t look for another way in.',
  )
  // The grant covers one file. Tools such as sed -i write a temporary file next to it, which this
  // grant doesn't open, so the message says to write to the file itself.
  await addGrant(CHAT, { path: disk.at('Pictures/a.svg'), kind: 'file', source: 'attached' })
  expect(note('Pictures/sedXYZ', (await disk.layout()).rules)).toMatch(/Ask for "Pictures" .*write to the file itself/)
  // A yes opens the folder on the card, and nothing around it.
  mkdirSync(disk.at('.ssh/old/keys'), { recursive: true })
  for (const name of ['Documents/Reports/2024', '.editor/state/deep', '.ssh/old/keys']) {
    expect(asked(name)).toBe(name)
    await addGrant(CHAT, { path: disk.at(name), source: 'card' })
    const given = (await disk.layout()).rules
    expect([name, path.dirname(name)].map((each) => reachOf(given, disk.at(each), 'write').level)).toEqual(['allow', 'ask'])
  }
  const { asker: _asker, ...nobody } = rules
  // Without an asker the message doesn't suggest ask_permission. The quote and the line break in
  // the name are escaped, so the name can't break out of its quotes.
  expect(note('Documents/a"\nb', nobody)).toBe('"Documents/a\\"\\nb" needs the person\'s yes first.')
  expect(note('file.md')).toContain("can't be asked for whole")
  expect(note('new/a.pdf')).toContain('Ask for "new" with ask_permission')
})

test('folders that this account can only read are requested if reading them needs permission', async () => {
  const disk = createChatDisk()
  for (const name of ['Desktop/Old disk/Photos', 'Shared']) mkdirSync(disk.at(name), { recursive: true })
  const { rules } = await disk.layout()
  // Fake the refusal, because tests may run as the administrator, who can read everything.
  const access = vi.spyOn(fs, 'accessSync').mockImplementation((place) => {
    if (String(place) === disk.at('Own.txt')) throw withCode('EACCES', 'read-only')
    if (String(place) !== disk.at('Desktop')) throw withCode('EROFS', 'a read-only disk')
  })
  // Code that imports accessSync by name sees the replacement only after this call, and the
  // original again only after the second call below.
  syncBuiltinESMExports()
  try {
    const [spell, photo] = [(hostPath: string) => hostPath, disk.at('Desktop/Old disk/Photos/a.jpg')]
    const folder = path.dirname(photo)
    // A yes is worth asking for here, although nothing can be written, because reading in Desktop
    // needs one. Shared can be read already, so a yes would change nothing, and folderAsk gives
    // the reason instead.
    expect(ruleRefusal({ hostPath: photo, op: 'read', rules, spell })).toContain(`Ask for ${JSON.stringify(folder)} with ask_permission`)
    expect(folderAsk({ hostPath: folder, rules, shown: spell })).toEqual({ allowed: false, folder })
    expect(folderAsk({ hostPath: disk.at('Shared'), rules, shown: spell })).toMatchObject({
      why: 'Only an administrator can change this folder.',
    })
    const own = disk.write(disk.at('Own.txt'), '')
    expect(folderAsk({ hostPath: own, rules, shown: spell })).toMatchObject({ why: 'This is yours, but it’s read-only.' })
    expect(ruleRefusal({ hostPath: own, op: 'write', rules, spell })).toContain("is the person's own, but it's read-only")
  } finally {
    access.mockRestore()
    syncBuiltinESMExports()
  }
})
