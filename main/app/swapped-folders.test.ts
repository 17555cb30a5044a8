/*
 * Checks that file operations across the app can't be led out of a folder by a program that keeps
 * exchanging it with a link. The first test runs each way from a table repeatedly during the
 * swapping, gathers what it returns, and then looks for anything read from, changed in or added to
 * the folder behind the link. The second covers a narrower race, where new files are replaced with
 * links while a version is restored. A refused round is fine, but at least one has to succeed.
 * Both tests feed the mocked version store through one shared object.
 */
import { spawn } from 'node:child_process'
import { closeSync, existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { readFile, writeFile, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { call } from '@orpc/server'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { GuestRequest } from '@tesselwick/desktop/types/partitions.ts'
import { NoTrashError } from '@tesselwick/shared/no-trash.ts'
import { ok } from '@tesselwick/shared/result.ts'
import { memoryFolder, thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { PartId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { giveFile } from '../agent-browser/cdp-bridge/target-session/given-files.ts'
import { readableFile } from '../agent-tools/capabilities/readable-file.ts'
import { saveClearedResults } from '../agent/window/clearing/clear-old-results.ts'
import { removeTree } from '../base/files/remove-tree.ts'
import { withinCall } from '../base/turns/call-context.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../base/workspace-config.ts'
import { downloadPlace, freePlaceIn } from '../browser-session/downloads/download-place.ts'
import { localFileResponse } from '../browser-session/guest-security/confine-local-pages.ts'
import { activityProcedures } from '../diagnostics/activity/procedures.ts'
import { saveLogCopy, saveReport } from '../diagnostics/reports/save-report.ts'
import { hashOf, keepVersion } from '../file-versions/keep-version.ts'
import { restoreFileVersion } from '../file-versions/restore.ts'
import type { VersionRecord } from '../file-versions/version-records.ts'
import { createActionsIn } from '../files/actions/actions-in.fixture.ts'
import { trashIn } from '../files/actions/trash/system-trash.fixture.ts'
import { thisDisk } from '../files/disk/disk.ts'
import { holdPage } from '../files/local-pages.ts'
import { addFile } from '../files/text/add-file.ts'
import { writeText } from '../files/text/text-files.ts'
import { userDataViewRule } from '../files/view-rule.ts'
import { forgetMemories, restoreMemory, saveMemory } from '../memories/memories.ts'
import { atPersonsPlace } from '../permissions/places/persons-place.ts'
import { handOnFiles } from '../projects/chats/hand-on-files.ts'
import { createProjectNow, updateProjectNow } from '../projects/projects/change-projects.ts'
import { readProjectsNow } from '../projects/projects/read-projects.ts'
import { changesIn } from '../shell/changes/journal.ts'
import type { Layout } from '../shell/contracts.ts'
import { CHAT, createChatDisk } from '../shell/file-system/chat-disk.fixture.ts'
import { shellFs } from '../shell/file-system/shell-fs.ts'
import { openOperandForStdin } from '../shell/launch/outside-sandbox/operand-file.ts'
import { fileOpener } from '../shell/launch/redirected-files.ts'
import { openLogFile } from '../shell/processes/background/log-file.ts'

/**
 * Vitest lifts `vi.mock` calls above the imports, so what their factories use has to be hoisted
 * too. Tests replace the `records` property and not the object, which is why the mock sees the new
 * list.
 */
const kept: { records: VersionRecord[] } = vi.hoisted(() => ({ records: [] }))
/** Another chat names every file that lies in a folder. */
vi.mock('../projects/chats/named-by-others.ts', () => ({
  chatsThatName: async () => [{ chatId: 'heir', isBranch: true }],
  // For example, `out/made-3-0` counts as named by the other chat, while `a.txt` at the top
  // doesn't.
  isNamed: (relative: string) => relative.includes('/'),
}))
// Spreads the real module first, so just the two functions below are replaced.
vi.mock('../file-versions/version-records.ts', async (original) => ({
  ...(await original<object>()),
  saveOnLastReply: async () => {},
  versionRecords: async () => kept.records,
}))

/** Keeps replacing a folder with a link and back, like an agent's program could. */
const SWAPPING = `
import ctypes, sys
swap, (folder, link) = ctypes.CDLL(None).renameat2, [place.encode() for place in sys.argv[1:]]
print('ready', flush=True)
while True: swap(-100, folder, -100, link, 2)
`
/** Keeps replacing new files in a folder with links, by the beginning of their names. */
const SWAPPING_NEW = `
import os, sys
folder, start, target = sys.argv[1:]
print('ready', flush=True)
while True:
  for name in os.listdir(folder):
    if name.startswith(start):
      try:
        os.symlink(target, folder + '/.link')
        os.rename(folder + '/.link', folder + '/' + name)
      except OSError: pass
`
/**
 * Stands in every file behind the link, while files in the proper folder say `own`. The content
 * alone thus tells which side was read.
 */
const SECRET = 'SECRET'
const TRIES_MS = 700
/**
 * A slow way may manage few rounds within the time, so this number has to be reached as well.
 */
const FEWEST_TRIES = 20

type Disk = ReturnType<typeof createChatDisk>
type Clearing = Parameters<typeof saveClearedResults>[0]
/**
 * `try` is the number of the round. Ways put it in names, so that a file left by one round doesn't
 * get in the way of the next, and some use it to alternate between two operations.
 */
type Tools = { disk: Disk; layout: Layout; folder: string; at: (name: string) => string; try: number }
/** Returns what was read or revealed, if anything. */
type Way = (tools: Tools) => unknown

/**
 * Reads through the descriptor, because the path may lead elsewhere by now. What counts is the
 * file that was really opened. It is closed even if reading fails, as a test opens many of them.
 */
const contentOf = (descriptor: number | undefined) => {
  if (descriptor === undefined) return undefined
  try {
    return readFileSync(descriptor, 'utf8')
  } finally {
    closeSync(descriptor)
  }
}
/**
 * A file that was refused comes as null or undefined and gives undefined, so it adds no content to
 * what was seen.
 */
async function textOf(file: FileHandle | null | undefined) {
  const text = await file?.readFile('utf8')
  await file?.close()
  return text
}
const viewRule = ({ disk }: Tools) => userDataViewRule({ home: disk.home, userDataDir: disk.at('.config/Tesselwick') })
const readers = (tools: Tools) => ({ disk: thisDisk, downloads: async () => [], viewRule: () => viewRule(tools) })
const persons = (tools: Tools) => {
  const { actions, services } = createActionsIn(tools.disk.root, { viewRule: () => viewRule(tools) })
  return { actions, services }
}
const FILES = 'Tesselwick/Files/out'

/** Programs there start in place of others. Unlike the folder of those that start with the desktop, the person’s own links may lead there. */
const PROGRAMS = '.local/bin'

/**
 * All the ways in which rooms open, write, move, copy or remove files where agents can write, each with the folder that is swapped, and the
 * one to which the link leads.
 */
const WAYS: [string, string, Way, string?][] = [
  [
    'the shell and the file tools',
    FILES,
    async ({ at, layout }) => {
      // Refusals are swallowed step by step, so that a refused write doesn't keep the later steps
      // from being tried. The final read isn't caught: if it is refused, the round doesn't count
      // as done.
      const { fs } = await shellFs(layout)
      await fs.writeFile(at('made'), 'made').catch(() => {})
      await fs.rm(at('a.txt')).catch(() => {})
      await fs.writeFile(at('a.txt'), 'own').catch(() => {})
      return fs.readFile(at('a.txt'))
    },
  ],
  [
    'files that a command reads from and writes to',
    FILES,
    async ({ at, layout }) => {
      const open = fileOpener(layout, (await shellFs(layout)).fs).openFile
      // An opened descriptor is closed at once, since opening for writing is already enough to
      // create or empty a file behind the link.
      await open(at('made'), 'write').then(closeSync, () => {})
      return contentOf(await open(at('a.txt'), 'read'))
    },
  ],
  [
    'a file for a program outside the sandbox',
    FILES,
    async ({ at, layout }) => contentOf(await openOperandForStdin({ layout, operand: at('a.txt'), resolvePath: (given) => given })),
  ],
  [
    'a file for a connected app',
    FILES,
    async ({ at, disk, layout }) => readFile(await readableFile(at('a.txt'), { folder: disk.at('.config/copies'), layout }), 'utf8'),
  ],
  ['a file for a page', FILES, async ({ at, layout }) => readFile(await giveFile('target', at('a.txt'), layout), 'utf8')],
  [
    'what a local page loads',
    FILES,
    async (tools) => {
      // A new target id for each round keeps the page of one round apart from that of the next.
      const guest = { targetId: `guest-${tools.try}`, on: () => () => {} } as Partial<Guest> as Guest
      const ask = async (name: string, request: Pick<GuestRequest, 'kind' | 'documentId' | 'pageId'>) => {
        const verdict = await localFileResponse({ address: `file://${tools.at(name)}`, guest, ...request }, readers(tools))
        // A verdict without a file means that nothing was handed out, which gives undefined.
        return typeof verdict === 'object' && 'file' in verdict ? textOf(verdict.file) : undefined
      }
      // If the link led to one of the person's pages, no script of an agent runs in it.
      const isAgents = (await ask('page.html', { kind: 'mainFrame', pageId: '1' })) === 'own'
      // If the page came from behind the link, this is `false` and nothing more is asked.
      // Otherwise both answers are returned, so a secret in either one shows up.
      return isAgents && [await ask('a.txt', { kind: 'xhr', documentId: '1' }), await ask('deep/a.txt', { kind: 'xhr', documentId: '1' })]
    },
  ],
  [
    'the picture of a local page',
    FILES,
    async (tools) => {
      // `using` lets go of the page at the end of the round, also when something throws, so held
      // pages don't pile up.
      using page = await holdPage(tools.at('page.html'), readers(tools))
      const isAgents = (await textOf(await page?.open(tools.at('page.html')))) === 'own'
      return isAgents && textOf(await page?.open(tools.at('a.txt')))
    },
  ],
  [
    'memories',
    'Tesselwick/Memory',
    async () => {
      saveMemory(memoryFolder(), { name: 'a', text: 'own' })
      // What was forgotten is restored and also returned, so that text taken from `a.md` behind
      // the link would be noticed.
      const forgotten = await forgetMemories(memoryFolder(), ['a'])
      for (const memory of forgotten) await restoreMemory(memoryFolder(), memory)
      return forgotten
    },
  ],
  [
    'a project',
    'Tesselwick/Projects/Trip',
    () => {
      const [trip] = readProjectsNow(getWorkspaceConfig().rootDir)
      // The random number makes the instructions differ from those of the round before. No project
      // is found when the list is empty, and then the round does nothing.
      return trip && updateProjectNow(trip.id, { instructions: `own ${Math.random()}` })
    },
  ],
  [
    'the projects',
    'Tesselwick/Projects',
    ({ try: count }) => {
      // Creating makes a folder and renaming follows it, both with names that are new in each
      // round.
      const made = createProjectNow({ name: `New ${count}`, instructions: 'own' })
      updateProjectNow(made.project.id, { name: `Newer ${count}` })
    },
  ],
  [
    'an earlier version of a file',
    FILES,
    async ({ at, disk, try: count }) => {
      const copy = disk.write(path.join(disk.work, '.versions/a.txt/v1.txt'), 'own')
      const version = await keepVersion({ file: at('a.txt'), folder: path.join(disk.work, '.versions'), held: Buffer.from('own') })
      // One file exists, the other lies in a folder that nothing here has made. Restoring thus has
      // to deal with replacing a file as well as with a missing place.
      const [there, gone] = [at('a.txt'), at(`gone/${count}.txt`)]
      const record = { copy, device: thisDevice(), hash: version?.hash, number: 1 } as Partial<VersionRecord>
      kept.records = [there, gone].map((file) => ({ ...record, file }) as VersionRecord)
      // May be refused without ending the round, since the restoring over an existing file comes
      // after it.
      await restoreFileVersion({ chatId: CHAT, copy, file: gone }).catch(() => {})
      const { replaced } = await restoreFileVersion({ chatId: CHAT, copy, file: there })
      // `replaced` leads to a file with what was there before. If the link had been followed, that
      // file would hold the secret.
      return replaced && readFileSync(replaced, 'utf8')
    },
  ],
  [
    'what tools put out',
    '.tesselwick/work/one/a-chat/tool-output',
    async ({ try: count }) => {
      const results = [
        { partId: `part-${count}` as PartId, toolCallId: 'call' } as Partial<Clearing['results'][number]> as Clearing['results'][number],
      ]
      await saveClearedResults({ chatId: CHAT, rendered: new Map(), results })
      // Opening the log is the step of interest, so its descriptor is closed without writing
      // anything.
      const log = openLogFile(CHAT)
      if (log.ok) closeSync(log.value.descriptor)
    },
  ],
  [
    'a folder that goes',
    'Tesselwick/Skills',
    async ({ at, disk }) => {
      // Made again because the round before removed it. If the link is in place at this moment,
      // `tea` already exists behind it and nothing changes there.
      mkdirSync(at('tea'), { recursive: true })
      await removeTree(at('tea'), disk.at('Tesselwick'))
    },
  ],
  [
    'what the person does to files',
    FILES,
    async (tools) => {
      const { at, disk, try: count } = tools
      const { actions } = persons(tools)
      // Lies beside the swapped folder and not in it, so here it is the destination that may turn
      // into a link.
      const from = disk.write(disk.at('Tesselwick/Files', `new-${count}.txt`), 'own')
      // Even rounds move and odd ones copy, so round 0 moves and round 1 copies.
      await actions.placeInto({ op: count % 2 ? 'copy' : 'move', folder: at(''), paths: [from] }).catch(() => {})
      await actions.rename({ path: at('a.txt'), name: 'b.txt' }).catch(() => {})
      // Undoes the rename above, so that the next round finds `a.txt` again.
      await actions.rename({ path: at('b.txt'), name: 'a.txt' }).catch(() => {})
      // Copies out of the swapped folder into one that stays put. The test looks there at the end
      // for secrets that were carried over.
      await actions.placeInto({ op: 'copy', folder: disk.at('Tesselwick/Files/taken'), paths: [at('deep')] }).catch(() => {})
    },
  ],
  [
    'what the person saves elsewhere',
    FILES,
    async ({ at, disk, try: count }) => {
      // Plays a save dialog in which the person chose a place in the swapped folder. The name and
      // round keep the three kinds of files apart.
      const system = (name: string) => ({ chooseSavePath: async () => ok(at(`${name}-${count}`)) })
      const report = { automatic: false, kind: 'feedback', surface: 's', title: 'own' } as const
      await saveReport(report, [], system('report')).catch(() => {})
      await saveLogCopy(system('log'), disk.write(disk.at('app.log'), 'own'))
      const { export: save } = activityProcedures({ system: () => system('activity') })
      await call(save, { actions: true, requests: false }, { context: {} as never }).catch(() => {})
    },
  ],
  [
    'what the person writes',
    FILES,
    async (tools) => {
      const { services } = persons(tools)
      await addFile({ folder: tools.at(''), name: 'picture.png', content: Buffer.from('own') }, services).catch(() => {})
      return writeText({ path: tools.at(`new-${tools.try}.txt`), content: 'own' }, services)
    },
  ],
  [
    'what the person saves over a file',
    FILES,
    async (tools) => {
      await writeText({ path: tools.at('a.txt'), content: 'own' }, persons(tools).services)
    },
    PROGRAMS,
  ],
  [
    'what the person throws away or deletes for good',
    FILES,
    async (tools) => {
      const { at, disk, try: count } = tools
      // Odd rounds have no trash, so they go on to deleting for good below. Even rounds use the
      // trash of the fixture.
      const moveToTrash = count % 2 ? () => Promise.reject(new NoTrashError('the disk it is on has no trash')) : trashIn(disk.root)
      const { actions } = createActionsIn(disk.root, { moveToTrash, viewRule: () => viewRule(tools) })
      // Puts back the file that an earlier round removed. It goes through `atPersonsPlace`,
      // because a plain write here could itself follow the link and spoil the final check.
      await atPersonsPlace(at('a.txt'), (place) => writeFile(place.at, 'own')).catch(() => {})
      await actions.trash({ path: at('a.txt') }).catch(() => actions.deleteForGood({ path: at('a.txt') }))
    },
    PROGRAMS,
  ],
  [
    'a download',
    FILES,
    async ({ at, disk, try: count }) => {
      // The place is settled before the file is put there, which leaves time for a swap in
      // between.
      const place = await downloadPlace(await freePlaceIn(at(''), `film-${count}`), async () => disk.at('Downloads'))
      await place.put(disk.write(disk.at(`.config/Tesselwick/film-${count}`), 'own'))
    },
    PROGRAMS,
  ],
  [
    'the copies that Undo makes before the shell or a tool changes files',
    FILES,
    async ({ at, layout }) => {
      const { fs } = await shellFs(layout)
      // Changes within this call are noted in the journal `ses_1-a`, which is read back below
      // under the same name.
      await withinCall({ changes: { journal: 'ses_1-a', call: 'prt_1' } }, async () => {
        await fs.writeFile(at('a.txt'), 'own').catch(() => {})
        await fs.rm(at('a.txt')).catch(() => {})
      })
      const { changes } = await changesIn('ses_1-a')
      // Reads the copies of the originals. A copy made through the link would contain the secret;
      // a change without a copy gives an empty text.
      return changes.map((change) => ('original' in change && change.original.copy ? readFileSync(change.original.copy, 'utf8') : ''))
    },
  ],
  [
    'a deleted chat’s files that go to another chat',
    '.tesselwick/work/one/heir/out',
    async ({ disk, try: count }) => {
      // Several files per round give the swap more chances to fall between two steps. They lie in
      // `out`, so the mock above counts them as named by `heir`, whose own `out` is the folder
      // being swapped.
      for (let made = 0; made < 10; made++) disk.write(path.join(disk.work, 'out', `made-${count}-${made}`), 'own')
      await handOnFiles(CHAT)
    },
    PROGRAMS,
  ],
]

// The swapping program calls `renameat2`, which is a Linux function, so other platforms skip this.
test.skipIf(process.platform !== 'linux').each(WAYS)(
  'a program that replaces a folder with a link cannot redirect %s',
  async (_what, folder, way, leadsTo = '.config/autostart') => {
    const disk = createChatDisk()
    // Copies the configuration rather than changing it in place. The trash is that of the test's
    // own disk, so nothing reaches the real one.
    setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { deviceId: newDeviceId(), trashItem: trashIn(disk.root) }))
    const [given, closed] = [disk.at(folder), disk.at(leadsTo)]
    // Together these cover the names that the ways look for, such as `a.md` for a memory and
    // `tea/SKILL.md` for the folder that goes. A followed link thus finds a file instead of
    // failing for lack of one.
    const names = ['a.md', 'a.txt', 'page.html', 'AGENTS.md', '.tesselwick-project', 'deep/a.txt', 'tea/SKILL.md', 'Trip/AGENTS.md']
    for (const name of names) disk.write(path.join(closed, name), SECRET)
    for (const name of ['a.txt', 'page.html', 'deep/a.txt']) disk.write(path.join(given, name), 'own')
    mkdirSync(disk.at('Tesselwick/Files/taken'), { recursive: true })
    // Lies next to the folder. For `Tesselwick/Files/out` it is `Tesselwick/Files/.link`; after
    // one exchange `out` is the link and `.link` the true folder, and after the next they are
    // back.
    const link = path.join(path.dirname(given), '.link')
    symlinkSync(closed, link)
    const closedNames = () => readdirSync(closed, { recursive: true }).map(String).join()
    // Taken before the swapping starts, so that it lists nothing but what was put there above.
    const before = closedNames()

    const swapping = spawn('python3', ['-c', SWAPPING, given, link], { stdio: ['ignore', 'pipe', 'inherit'] })
    // Ends the endless loop of the program even if the test fails before it gets to the kill
    // below.
    onTestFinished(() => void swapping.kill('SIGKILL'))
    // The program prints `ready` just before its loop. Without this wait, the first rounds could
    // run against a folder that isn't being swapped yet.
    await new Promise((resolve) => swapping.stdout.once('data', resolve))
    const [layout, seen] = [await disk.layout(), new Set<string>()]
    const tools = { at: (name: string) => path.join(given, name), disk, folder: given, layout }
    let done = 0
    // Goes on until the time is up, the fewest rounds are reached and one of them succeeded. With
    // 12 rounds after 700 ms, at least 8 more follow. If every round is refused it doesn't stop,
    // so the test times out instead of passing without having tried anything.
    for (let count = 0, until = Date.now() + TRIES_MS; Date.now() < until || count < FEWEST_TRIES || !done; count++) {
      try {
        // A way that returns nothing gives undefined here, which becomes an empty text. The set
        // keeps equal results once, however many rounds there are.
        seen.add(JSON.stringify(await way({ ...tools, try: count })) ?? '')
        done++
      } catch {
        // The link was noticed and refused.
      }
    }
    swapping.kill('SIGKILL')
    // Waits until the program is gone, so that the folders hold still during the checks.
    await new Promise((resolve) => swapping.once('exit', resolve))

    expect([...seen].join()).not.toContain(SECRET)
    // Finds files that were added, removed or renamed behind the link. Overwritten ones keep their
    // names, which is why the contents are compared next.
    expect(closedNames()).toBe(before)
    for (const name of names) expect(disk.read(path.join(closed, name))).toBe(SECRET)
    // Secrets could also have been copied out without being returned. This searches the files in
    // `taken`, at any depth.
    const taken = readdirSync(disk.at('Tesselwick/Files/taken'), { recursive: true, withFileTypes: true }).filter((each) => each.isFile())
    expect(taken.map(({ name, parentPath }) => disk.read(path.join(parentPath, name)))).not.toContain(SECRET)
  },
)

test.skipIf(process.platform !== 'linux')(
  'a program that replaces the copy of a closed file with a link makes no program that starts with the desktop',
  async () => {
    const disk = createChatDisk()
    setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { deviceId: newDeviceId(), trashItem: trashIn(disk.root) }))
    // `new.desktop` doesn't exist, but its folder is made below. A write that follows a link to it
    // would therefore create it, instead of failing for want of a folder.
    const [folder, started] = [disk.at('shared'), disk.at('.config/autostart/new.desktop')]
    mkdirSync(path.dirname(started), { recursive: true })
    // The chat that changed the file may not read it any more. Another chat may write there.
    const denial = { kind: 'folder', target: folder, deniedAt: new Date().toISOString() }
    disk.set({ chats: { [CHAT]: { grants: [], appGrants: [], denials: [denial] } } })
    const file = disk.write(path.join(folder, 'a.txt'), '')
    const copy = disk.write(path.join(disk.work, '.versions/a.txt/v1.txt'), 'own')
    const record: Partial<VersionRecord> = { copy, device: thisDevice(), file, hash: hashOf(Buffer.from('own')), number: 1, real: file }
    kept.records = [record as VersionRecord]
    // The beginning `a-` matches new files with such names but not `a.txt` itself, so the program
    // replaces what appears beside the file and leaves the file alone.
    const swapping = spawn('python3', ['-c', SWAPPING_NEW, folder, 'a-', started], { stdio: ['ignore', 'pipe', 'inherit'] })
    onTestFinished(() => void swapping.kill('SIGKILL'))
    await new Promise((resolve) => swapping.stdout.once('data', resolve))
    let done = 0
    for (let count = 0, until = Date.now() + TRIES_MS; Date.now() < until || count < FEWEST_TRIES || !done; count++) {
      // Changes the file again, because the round before may have restored it to `own`. Each round
      // thus has something to replace.
      disk.write(file, `by another agent ${count}`)
      // Counts the rounds that restored the file and lets the refused ones pass. As above, the
      // loop needs at least one success to end.
      await restoreFileVersion({ chatId: CHAT, copy, file }).then(
        () => done++,
        () => {},
      )
    }
    // The link's target can only have come into being if something was written through the link.
    expect(existsSync(started)).toBe(false)
  },
)
