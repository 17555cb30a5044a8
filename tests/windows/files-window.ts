// What a window does with files, without a browser: the actions of its Files page and its text editors, over its own connection.
import { existsSync } from 'node:fs'
import { EditorState, Text, type ChangeSpec } from '@codemirror/state'
import { createTanstackQueryUtils } from '@orpc/tanstack-query'
import { vi } from 'vitest'
import type { LiveText } from '../../src/client/features/documents/code-editor/live-text.ts'
import type { SaveStatus } from '../../src/client/common/files/live/save-queue.ts'
import type { EditKeeper, UnsavedEdits } from '../../src/client/common/files/live/unsaved-edits.ts'
import type { PageNow } from '../../src/client/features/files/actions/page-now.ts'
import type { ListingEntry } from '../../src/client/features/files/listing/contracts.ts'
import type { ClashAnswer } from '../../src/client/features/files/page/placing/answer-clashes.ts'
import { joinHostPath } from '../../src/shared/host-path.ts'
import { textForm } from '../../src/shared/text-merge/text-form.ts'
import type { openTestApp } from './open-app.ts'

type Client = Awaited<ReturnType<Awaited<ReturnType<typeof openTestApp>>['load']>>['client']
export type FilesWindow = ReturnType<Awaited<ReturnType<typeof loadFilesWindow>>>
type Editor = Pick<LiveText, 'flush' | 'pull'> & {
  path: () => string
  /** Lets others find the editor at its file's path. */
  register: (hostPath: string) => void
  doc: () => Text
  edit: (changes: ChangeSpec) => void
  /** Whether a notice says that the file doesn't contain what is on screen. */
  isTold: () => boolean
  close: () => Promise<void>
}

/**
 * `isFindable`: a notice said that these edits weren't saved, or the file was there, whose next editor offers them. The app's own store follows
 * the file wherever it goes.
 */
type LeftEdits = UnsavedEdits & { isFindable: boolean }
/** Edits that editors left behind, by file. All windows share them, like the browser's storage. */
export const createLeftEdits = () => new Map<string, LeftEdits[]>()

/**
 * Loads one window's modules, separate from those of other windows. Call this before the app is opened, and call the returned function with
 * the window's connection.
 */
export async function loadFilesWindow(leftEdits: ReturnType<typeof createLeftEdits>) {
  vi.resetModules()
  const connection: { rpcClient?: unknown } = {}
  const notices: string[] = []
  const say = (message: string, { description = '' }: { description?: string } = {}) => void notices.push(`${message}: ${description}`)
  const toast = Object.assign(say, { error: say, success: say, dismiss() {} })
  vi.doMock('../../src/client/common/base/rpc/client.ts', () => ({
    get rpcClient() {
      return connection.rpcClient
    },
  }))
  vi.doMock('../../src/client/kit/ui/toast/index.ts', () => ({ toast }))
  vi.doMock('../../src/client/common/base/window-logger.ts', () => ({ logger: { error() {} } }))
  const [
    { createLiveText },
    { createFileChanges },
    { placeFiles },
    { undoLast },
    { followMissingFolder },
    openEditors,
    { textFiles },
    own,
    { followMovedFiles, pathAfter },
  ] = await Promise.all([
    import('../../src/client/features/documents/code-editor/live-text.ts'),
    import('../../src/client/features/files/actions/change-files.ts'),
    import('../../src/client/features/files/actions/place-files.ts'),
    import('../../src/client/features/files/actions/undo.ts'),
    import('../../src/client/features/files/page/folders/follow-missing.ts'),
    import('../../src/client/common/files/live/open-editors.ts'),
    import('../../src/client/common/files/live/text-files.ts'),
    import('../../src/client/common/files/live/own-writes.ts'),
    import('../../src/client/common/files/live/moved-files.ts'),
  ])
  own.followOwnWrites()

  return (client: Client, log: (what: string) => void = () => {}) => {
    connection.rpcClient = createTanstackQueryUtils(client)
    const editors = new Map<string, Editor>()
    const opened = new Map<string, Promise<Editor>>()
    /** Also those whose path another file has taken since. */
    const onScreen = new Set<Editor>()
    /** Others' texts that couldn't be merged. A notice offers each until the person has answered. */
    const offered: string[] = []
    let answer: ClashAnswer = 'keep-both'
    const page = {
      root: '/',
      current: '',
      view: 'list',
      selected: [],
      listing: null,
      ask: async (clashes) => Object.fromEntries(clashes.map(({ path }) => [path, answer])),
      focusBrowser() {},
      go() {},
      hostPathOf: ({ path }) => joinHostPath('/', path),
      keptReasonOf: () => undefined,
      reread() {},
      select() {},
      selectThere: () => true,
    } as Partial<PageNow> as PageNow
    const entryOf = (hostPath: string, kind: 'file' | 'folder') => {
      const path = hostPath.slice(1)
      return { kind, name: path.split('/').at(-1), parentPath: path.slice(0, path.lastIndexOf('/') + 1), path } as ListingEntry
    }
    const changes = createFileChanges(() => page)

    followMovedFiles((moved) => {
      for (const [hostPath, editor] of Array.from(editors)) {
        const now = pathAfter(moved, hostPath)
        if (now === undefined) continue
        editors.delete(hostPath)
        opened.delete(hostPath)
        editors.set(now, editor)
        opened.set(now, Promise.resolve(editor))
        editor.register(now)
      }
    })

    function keeperOf(pathNow: () => string, isTold: () => boolean): EditKeeper {
      let kept: Parameters<EditKeeper['keep']>[0] | undefined
      return {
        keep: (edits) => void (kept = edits),
        refused() {},
        forget: () => void (kept = undefined),
        end() {
          const [left, hostPath] = [kept?.(), pathNow()]
          if (left)
            leftEdits.set(hostPath, [
              ...(leftEdits.get(hostPath) ?? []),
              { hostPath, isFindable: isTold() || existsSync(hostPath), ...left },
            ])
        },
      }
    }

    function open(hostPath: string): Promise<Editor> {
      const there = opened.get(hostPath)
      if (there) return there
      const begun = begin(hostPath)
      opened.set(hostPath, begun)
      begun.catch(() => opened.delete(hostPath))
      return begun
    }

    async function begin(hostPath: string) {
      const initial = await textFiles.read(hostPath)
      const { body, lineBreak } = textForm(initial.content)
      let state = EditorState.create({ doc: Text.of(body.split(lineBreak)) })
      let status: SaveStatus = 'saved'
      const live = createLiveText({
        files: textFiles,
        hostPath,
        initial,
        keeper: keeperOf(
          () => live.path(),
          () => status === 'error',
        ),
        readOnly: !initial.saveable,
        onExternalChange({ refused }) {
          if (refused !== undefined) offered.push(refused)
        },
        onStatus: (next) => (status = next),
        onTooLarge() {},
        onUnsaveable() {},
        screen: {
          doc: () => state.doc,
          takeIn(taken) {
            state = state.update({ changes: taken }).state
            log(`${hostPath} shows ${JSON.stringify(String(state.doc))}`)
          },
          composed: async () => {},
        },
      })
      const edit = (spec: ChangeSpec) => {
        const update = state.update({ changes: spec })
        state = update.state
        live.edited(update.changes)
      }
      let ends: (() => void)[] = []
      const register = (at: string) => {
        for (const end of ends) end()
        ends = [openEditors.registerFileFlush(at, live.flush), openEditors.registerFilePull(at, live.pull)]
      }
      register(hostPath)
      const editor = {
        ...live,
        edit,
        register,
        doc: () => state.doc,
        isTold: () => status === 'error',
        async close() {
          onScreen.delete(editor)
          editors.delete(live.path())
          opened.delete(live.path())
          for (const end of ends) end()
          await live.destroy()
        },
      }
      editors.set(hostPath, editor)
      onScreen.add(editor)
      // The person accepts the offer to restore what an earlier editor couldn't save.
      const left = leftEdits.get(hostPath) ?? []
      leftEdits.delete(hostPath)
      for (const each of left) {
        const back = live.placeLeft(each)
        if (back) edit(back)
      }
      return editor
    }

    return {
      client,
      editors,
      notices,
      /** The texts that notices tell of, since their files don't have them. */
      told: () => [...offered, ...Array.from(onScreen, (editor) => (editor.isTold() ? String(editor.doc()) : ''))],
      open,
      rename: (at: string, kind: 'file' | 'folder', name: string) => changes.rename(entryOf(at, kind), name).catch(() => {}),
      duplicate: (at: string, kind: 'file' | 'folder') => changes.duplicate([entryOf(at, kind)]),
      trash: (at: string, kind: 'file' | 'folder') => changes.trash([entryOf(at, kind)]),
      place(op: 'copy' | 'move', paths: readonly string[], folder: string, how: ClashAnswer) {
        answer = how
        return placeFiles({ op, into: `${folder.slice(1)}/`, paths }, () => page)
      },
      undo: () => undoLast(() => page),
      /** Does what open files do when they notice that they were changed or deleted. */
      async look() {
        for (const [hostPath, editor] of Array.from(editors)) {
          if (await textFiles.isMissing(hostPath)) await followMissingFolder(hostPath, { go: page.go, root: page.root })
          else await editor.pull()
        }
      },
    }
  }
}
