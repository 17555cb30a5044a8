import type { ClipboardEvent } from 'react'
import { getDefaultStore } from 'jotai'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { hostPathIn } from '../page/host-paths.ts'
import { filesCutAtom, setFilesCut } from '../../../common/files/files-cut.ts'
import { fileActionFailed } from './failures.ts'
import type { PageNow } from './page-now.ts'
import { createPasteTarget } from './paste-target.ts'
import { placeFiles } from './place-files.ts'

/** A closing menu returns the focus over several frames. */
const KEYBOARD_BACK_WITHIN_MS = 1000

/** Handles pasting into a page. The keyboard shortcut delivers the files with its event. Menus make the window trigger that shortcut. */
export function createPasting(page: () => PageNow) {
  const target = createPasteTarget()
  let movesNext = false

  /** `into` is the listing path of a folder. It defaults to the current one. */
  async function pasteFromMenu(into: string | undefined, moves: boolean): Promise<void> {
    const failed = moves ? 'Couldn’t move that here' : 'Couldn’t paste'
    if (!(await keyboardIsBack(page))) return void toast.error(failed)
    target.name(into ?? folderOnScreen(page()))
    movesNext = moves
    await rpcClient.window.edit.call({ action: 'paste' }).catch((error: unknown) => fileActionFailed(failed, error))
  }

  return {
    paste: (into?: string) => void pasteFromMenu(into, false),
    /** Moves what is on the clipboard, even if it was copied rather than cut. */
    moveHere: (into?: string) => void pasteFromMenu(into, true),

    /** For the element around the listing. */
    async onPaste(event: ClipboardEvent): Promise<void> {
      if (event.defaultPrevented || isTypingTarget(event.target)) return
      event.preventDefault()
      // The files are only available during the event.
      const files = Array.from(event.clipboardData.files)
      const into = hostPathIn(page().root, target.take() ?? folderOnScreen(page()))
      const moves = movesNext
      movesNext = false
      if (into === undefined) return void toast('Open a folder to paste into')
      const paths = await pathsOfFiles(files)
      if (!paths.length) return void toast('There are no copied files to paste')
      const cut = getDefaultStore().get(filesCutAtom)
      const isCut = isSameSet(
        cut.map(({ path }) => path),
        paths,
      )
      try {
        const from = isCut ? await rpcClient.files.placesNow.call({ things: Array.from(cut) }) : paths
        const isPlaced = await placeFiles({ op: moves || isCut ? 'move' : 'copy', into, isChosen: true, paths: from }, page)
        if (isPlaced && isCut) setFilesCut([])
      } catch (error) {
        fileActionFailed('Couldn’t move that', error)
      }
    },
  }
}

const folderOnScreen = ({ current, listing }: PageNow) => listing?.folderOnScreen() ?? current

/** The paths of dropped or pasted files. Files that a web page has created have none. */
export async function pathsOfFiles(files: readonly File[]): Promise<string[]> {
  const paths = await Promise.all(files.map(async (file) => (await api?.getFilePath(file).catch(() => '')) ?? ''))
  return paths.filter(Boolean)
}

function isSameSet(one: readonly string[], other: readonly string[]): boolean {
  const known = new Set(one)
  return known.size === new Set(other).size && other.every((path) => known.has(path))
}

/** Waits until the listing has the focus, because it must receive the paste. */
async function keyboardIsBack(page: () => PageNow): Promise<boolean> {
  const isBack = () => document.activeElement?.closest('[data-files-page]') !== null && !isTypingTarget(document.activeElement)
  for (const until = performance.now() + KEYBOARD_BACK_WITHIN_MS; performance.now() < until;) {
    page().listing?.focus()
    await nextFrame()
    await nextFrame()
    if (isBack()) return true
  }
  return false
}
const nextFrame = () => new Promise(requestAnimationFrame)
