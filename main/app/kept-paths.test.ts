/*
 * Moves one file in many ways and checks after each move that whatever was kept under its path is
 * now found under the new one. Each row of `MOVES` starts from a freshly written file whose path
 * is handed to the stores in `STORES`, then waits until they name the new place and nothing else.
 * The rows share one disk, one set of followers and the module's `drafts`, so they run one after
 * another and the folder Files is removed between them. Some moves come from the app's own file
 * actions and their undo, others from an agent's turn with its journal.
 */
import { existsSync, mkdtempSync, realpathSync, renameSync, rmSync } from 'node:fs'
import path from 'node:path'
import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { DraftsSnapshot } from '../../src/shared/drafts.ts'
import { APP_TABS_KEY, FOLDER_LOOKS_KEY, memberKey, WINDOW_TABS_KEY } from '../../src/shared/kept-files.ts'
import { placeNow } from '../base/files/moves.ts'
import { withinCall } from '../base/turns/call-context.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../base/workspace-config.ts'
import { fileVersionsOfTurns } from '../file-versions/of-turns.ts'
import { idOf } from '../file-versions/places/on-disk.ts'
import { createActionsIn } from '../files/actions/actions-in.fixture.ts'
import { journalOf, noteChange } from '../shell/changes/journal.ts'
import { CHAT, createChatDisk, SESSION } from '../shell/file-system/chat-disk.fixture.ts'
import { shellFs } from '../shell/file-system/shell-fs.ts'
import { applyDraftOpsInMain, openDrafts, watchDrafts } from './drafts/drafts.ts'
import { followKeptPaths } from './follow-kept-paths.ts'
import { configureUserDataDirectory } from './launch/user-data-folder.ts'
import { keptState } from './kept-state/kept-state.ts'
import { getMachinePreferences } from './workspaces/preferences.ts'
import { beginRun, type OpenedWorkspace } from './workspaces/run.ts'

type Disk = ReturnType<typeof openDisk>
function openDisk() {
  const disk = createChatDisk()
  configureUserDataDirectory({ environment: {}, home: disk.home, platform: 'linux' })
  const file = disk.at('Tesselwick/Files/above/folder/page.html')
  // Names given to `in` are relative to Files, so `in('.')` is Files itself.
  return { ...disk, ...createActionsIn(disk.root), file, in: (name: string) => disk.at('Tesselwick/Files', name) }
}

/** Runs an agent's command, of whose moves the app learns when it has ended. */
async function inTurn(command: () => Promise<void>) {
  const turn = { chatId: CHAT, sessionId: SESSION }
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { deviceId: newDeviceId() }))
  await fileVersionsOfTurns.begins?.(turn)
  // The call id is the one under which a command can add to the journal itself, as the agent's
  // program below does.
  await withinCall({ changes: { journal: journalOf(SESSION)!, call: 'prt_1' } }, command)
  await fileVersionsOfTurns.callsEnd?.(turn)
}
const mv = (disk: Disk, from: string, to: string) =>
  inTurn(async () => {
    const { fs } = await shellFs(await disk.layout())
    // Two steps in one turn: the stores must arrive at the end of the chain, not at the name in
    // between, which is gone again when the turn ends.
    await fs.mv(disk.in(from), disk.in('on its way'))
    await fs.mv(disk.in('on its way'), disk.in(to))
  })
/**
 * A refused move is told in the result and not thrown. Unchecked, it would only show later, as
 * stores that never reach the new place.
 */
const place = async ({ actions, ...disk }: Disk, from: string, folder: string) =>
  expect(await actions.placeInto({ op: 'move', paths: [disk.in(from)], folder })).toMatchObject({ failure: null })

/** What moves, and where the file is then. */
const MOVES: [what: string, move: (disk: Disk) => Promise<unknown>, now: string][] = [
  ['its rename', ({ actions, file }) => actions.rename({ path: file, name: 'b.html' }), 'above/folder/b.html'],
  ['the rename of its folder', (disk) => disk.actions.rename({ path: disk.in('above/folder'), name: 'b' }), 'above/b/page.html'],
  ['the rename of a folder above', (disk) => disk.actions.rename({ path: disk.in('above'), name: 'b' }), 'b/folder/page.html'],
  ['a move to another folder', (disk) => place(disk, 'above/folder/page.html', disk.in('.')), 'page.html'],
  ['the move of its folder', (disk) => place(disk, 'above/folder', disk.in('.')), 'folder/page.html'],
  [
    'a rename and its undo',
    async ({ actions, file, undo }) => {
      await actions.rename({ path: file, name: 'b.html' })
      await undo()
    },
    'above/folder/page.html',
  ],
  [
    'the way to the trash and back',
    async ({ actions, file, undo }) => {
      await actions.trash({ path: file })
      await undo()
    },
    'above/folder/page.html',
  ],
  [
    'the way back from the trash into its renamed folder',
    async (disk) => {
      const { journalId } = await disk.actions.trash({ path: disk.file })
      await disk.actions.rename({ path: disk.in('above/folder'), name: 'b' })
      // The rename is the later action, so the trash is named by its journal id. The file has to
      // come back into `above/b`, not into a new `above/folder`.
      await disk.undo({ journalId: journalId! })
    },
    'above/b/page.html',
  ],
  ['an agent’s mv of the file', (disk) => mv(disk, 'above/folder/page.html', 'b.html'), 'b.html'],
  ['an agent’s mv of a folder above', (disk) => mv(disk, 'above', 'b'), 'b/folder/page.html'],
  [
    'a move by an agent’s program',
    async (disk) => {
      const move = { from: disk.in('above/folder'), to: disk.in('b') }
      await inTurn(async () => {
        // `renameSync` bypasses `shellFs`, so the journal entry is made by hand. The id must be
        // read before the rename, while something still lies at `move.from`.
        noteChange(journalOf(SESSION)!, 'prt_1', { moved: move.from, to: move.to, id: (await idOf(move.from))!, isFolder: true })
        renameSync(move.from, move.to)
      })
    },
    'b/page.html',
  ],
  [
    'a move to another disk, where only a copy goes',
    async (disk) => {
      // Without `/dev/shm` nothing moves, and the row still holds because it expects the file in
      // its first place.
      if (!existsSync('/dev/shm')) return
      const other = realpathSync(mkdtempSync('/dev/shm/kept-'))
      onTestFinished(() => rmSync(other, { recursive: true }))
      await place(disk, 'above/folder/page.html', other)
    },
    'above/folder/page.html',
  ],
]

/** How each store begins to keep something under a path, and the paths under which it has it. */
const STORES: Record<string, { keep: (file: string) => unknown; kept: (file: string) => unknown[] }> = {
  'pinned places': {
    keep: (file) => getMachinePreferences().set('sidebarPlaces', { pinned: [file], unpinned: [], order: [file] }),
    kept: () => Object.values(getMachinePreferences().get('sidebarPlaces') ?? {}).flat(),
  },
  'tabs of all windows': {
    keep(file) {
      // The path is kept in three forms: percent-encoded in a tab's address, the same address in a
      // closed window, and as a file URL.
      const address = `/files?root=%2F&file=${encodeURIComponent(file)}`
      keptState.setKeptState('layout', TAB_GROUP, { tabs: [{ id: 'a', href: address }] })
      keptState.setWindowKeptState('closed', APP_TABS_KEY, [address])
      keptState.setKeptState('layout', memberKey(WINDOW_TABS_KEY, 'page'), { tabs: [{ id: 'b', url: fileUrlOf(file) }] })
    },
    // In `/files?root=%2F&file=%2Fa%2Fb.html` the pattern passes over `files`, where an "s"
    // follows, and takes `%2Fa%2Fb.html`, decoded to `/a/b.html`. A value without a match gives an
    // empty string, which fails the comparison.
    kept: () =>
      [
        keptState.getKeptState('layout', TAB_GROUP),
        keptState.getWindowKeptState('closed', APP_TABS_KEY),
        keptState.getKeptState('layout', memberKey(WINDOW_TABS_KEY, 'page')),
      ].map((value) => decodeURIComponent(/file(?:=|:\/\/)([^"]+)/.exec(JSON.stringify(value))?.[1] ?? '')),
  },
  'looks of folders': {
    keep: (file) => keptState.setKeptState('view', FOLDER_LOOKS_KEY, { [file]: {} }),
    kept: () => Object.keys(keptState.getKeptState('view', FOLDER_LOOKS_KEY) as object),
  },
  'files and folders of drafts': {
    keep(file) {
      const draft = { id: 'd', words: 'Look', createdAt: 1, updatedAt: 1, context: [{ kind: 'file' as const, path: file }] }
      // The id is the same in every round, so the draft of the round before, with its moved path,
      // has to go first.
      return applyDraftOpsInMain([
        { type: 'remove', id: 'd' },
        { type: 'create', draft },
      ])
    },
    // An item without a path gives false, so it makes the comparison fail instead of being passed
    // over.
    kept: () => drafts.flatMap(({ context = [] }) => context.map((item) => 'path' in item && item.path)),
  },
  'files that a chat names': { keep: () => {}, kept: (file) => [placeNow(file)] },
}
/**
 * May stand below `STORES`, because only functions that run during the test use it.
 */
const TAB_GROUP = memberKey(WINDOW_TABS_KEY, 'x')
/**
 * The latest snapshot that `watchDrafts` delivered.
 */
let drafts: DraftsSnapshot['drafts'] = []

test('what is kept under a path follows its file', async () => {
  const disk = openDisk()
  const workspace = { id: 'one', path: disk.at('Tesselwick'), machineDir: disk.machineDir, workFoldersDir: path.dirname(disk.work) }
  beginRun({ kind: 'placed', workspace: workspace as OpenedWorkspace })
  const ends = [followKeptPaths(), watchDrafts((snapshot) => void ({ drafts } = snapshot)), keptState.releaseKeptState]
  onTestFinished(() => ends.forEach((end) => end()))
  await openDrafts(newDeviceId())
  for (const [what, move, now] of MOVES) {
    disk.write(disk.file, 'text')
    // Keeping the path anew replaces what the last row left behind, so every row starts from the
    // same path.
    for (const store of Object.values(STORES)) await store.keep(disk.file)
    await move(disk)
    const expected = Object.keys(STORES).map((name) => [name, [disk.in(now)]])
    // Asks again and again, because a move may reach the stores some time after `move` has
    // returned.
    await vi.waitFor(() => {
      // Equal paths fall together, so a store passes only if all its entries moved. If one of the
      // three tabs stayed behind, two paths would remain.
      const places = Object.entries(STORES).map(([name, { kept }]) => [name, Array.from(new Set(kept(disk.file)))] as const)
      expect([what, existsSync(disk.in(now)), ...places]).toEqual([what, true, ...expected])
    })
    // Several rows end in the same place, such as `b`, and would otherwise run into what an
    // earlier one left there.
    rmSync(disk.in('.'), { recursive: true })
  }
})
