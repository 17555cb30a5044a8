/*
 * Draws the toolbar above a kept copy and carries out the restoring of that copy. The version
 * history is looked up by the pane's path, and it supplies the version shown, its neighbours for
 * the step buttons and the file to go back to. A restore writes first, then updates what shows the
 * file, and only then reports success, after which the row opens the file. The restoring functions
 * live outside the component and get the query client passed in, so an undo from the toast runs
 * through the same path.
 */
import { ArrowLeft, ChevronDown, ChevronLeft, ChevronRight, Columns2, type LucideIcon } from 'lucide-react'
import { useAtom } from 'jotai'
import { useState } from 'react'
import { type QueryClient, useQueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { getComputerFileUrl } from '../../../../shared/app-files.ts'
import { nameOfPath } from '../../../../shared/host-path.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { FileActionsMenu } from '../open-elsewhere/file-actions-menu.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'
import { versionBesideAtom } from './beside-atom.ts'
import type { FileVersionRowProps } from './file-version-rows.tsx'
import { useFileVersions, useOpenVersion, type FileVersion, type FileVersionHistory } from './use-file-versions.ts'
import { VersionTag } from './version-marks.tsx'
import { lineOf } from './version-words.ts'
import { VersionsPopover } from './versions-popover.tsx'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { getFileType } from '../../../common/file-visuals/file-kinds.ts'
import { takeInFileWrites } from '../../../common/files/live/open-editors.ts'

/**
 * `copy` is the path that the pane shows, and `viewing` is the history's entry for it, which is
 * known to exist here.
 */
type Shown = { copy: string; history: FileVersionHistory; viewing: FileVersion }

/** Keeps the row while the pane goes back to the file, until the copy is gone. */
function useShownVersion({ chatId, path }: FileVersionRowProps): (Shown & { isLeaving: boolean }) | undefined {
  const { data: history } = useFileVersions(chatId, path)
  // This is empty while the history loads and when the path is the file itself, since no kept
  // version is being viewed then.
  const now = history?.viewing && { copy: path, history, viewing: history.viewing }
  const [last, setLast] = useState(now)
  // Setting state during rendering is fine only because the condition stops it. `now` is a new
  // object each time, so its parts are compared, not the object, which would loop forever.
  if (now && (now.history !== last?.history || now.copy !== last.copy)) setLast(now)
  if (now) return { ...now, isLeaving: false }
  // After leaving a copy, `path` is the file's own path, so the last version still matches. A pane
  // that moved on to an unrelated file gets no row.
  return last?.history.file === path ? { ...last, isLeaving: true } : undefined
}

/** The row above a kept copy. It says which version this is, leads to the others and back to the file, and can restore the copy. */
export function FileVersionRow(props: FileVersionRowProps) {
  const { chatId, isOverFile = false, onOpen } = props
  const shown = useShownVersion(props)
  const restore = useRestoreFileVersion(chatId)
  const open = useOpenVersion(chatId, shown?.history, onOpen)
  const [isBeside, setBeside] = useAtom(versionBesideAtom)
  const [isRestoring, setRestoring] = useState(false)
  // The hooks above must run on each render, so they accept a missing history, and this return has
  // to stay below them.
  if (!shown) return null
  const { copy, history, isLeaving, viewing } = shown
  const { file, versions } = history
  // Versions that can't be opened are left out, so the step buttons skip them.
  const readable = versions.filter((version) => version.copy !== undefined || version.now)
  // The list runs from newest to oldest. With v5, v4 and v2 readable and v4 shown, `place` is 1,
  // so the older step leads to index 2 (v2) and the newer one to index 0 (v5). If the shown
  // version isn't found, `place` is -1, and without the checks below the older step would wrongly
  // lead to index 0.
  const place = readable.findIndex(({ hash, number }) => hash === viewing.hash && number === viewing.number)
  // A waiting row is hidden until CSS finds the copy's layer in the pane and sees that it is no
  // longer loading, or that an earlier layer still lies under it.
  const waits = isOverFile || isLeaving
  const putBack = async () => {
    setRestoring(true)
    // A failed restore has already shown its toast and resolves to false, so the pane stays on the
    // copy.
    const isRestored = await restore({ copy, file, said: `Restored v${viewing.number}` })
    setRestoring(false)
    if (isRestored) onOpen(file)
  }
  return (
    <div
      className={cn(
        '@container flex h-(--bar-height) items-center gap-0.5 border-b border-border bg-secondary px-1.5 text-sm select-none',
        waits && [
          'hidden',
          'in-[[data-file-pane]:has([data-version-over]):not(:has([data-version-over]_[data-file-loading=quiet]))]:flex',
          'in-[[data-file-pane]:has([data-version-over]):has([data-version-under])]:flex',
        ],
      )}
      data-version-row=""
      data-waits-for-copy={waits || undefined}
    >
      <ToolbarTooltip label="Done">
        <Button onClick={() => onOpen(file)} size="icon" type="button" variant="ghost-toolbar">
          <ArrowLeft absoluteStrokeWidth size={16} strokeWidth={1.5} />
        </Button>
      </ToolbarTooltip>
      <StepButton icon={ChevronLeft} label="Older version" onStep={open} to={place < 0 ? undefined : readable[place + 1]} />
      <StepButton icon={ChevronRight} label="Newer version" onStep={open} to={place < 0 ? undefined : readable[place - 1]} />
      <VersionsPopover chatId={chatId} history={history} onOpen={onOpen} path={copy}>
        <button
          className="flex h-7 min-w-0 items-center gap-1.5 rounded-sm px-1.5 hover:bg-foreground/7 data-[state=open]:bg-foreground/7"
          type="button"
        >
          <VersionTag className="bg-background" number={viewing.number} />
          <span className="truncate">{lineOf(viewing) || nameOfPath(file)}</span>
          <ChevronDown absoluteStrokeWidth aria-hidden className="shrink-0 text-muted-foreground" size={14} strokeWidth={1.5} />
        </button>
      </VersionsPopover>
      <span className="flex-1" />
      {isOverFile && (
        <ToolbarTooltip label="Next to the current file">
          <Button aria-pressed={isBeside} onClick={() => setBeside(!isBeside)} size="icon" type="button" variant="ghost-toolbar">
            <Columns2 absoluteStrokeWidth size={16} strokeWidth={1.5} />
          </Button>
        </ToolbarTooltip>
      )}
      <FileActionsMenu file={{ filename: nameOfPath(file), hostPath: copy, url: getComputerFileUrl({ hostPath: copy }) }} />
      <Button className="ml-1" disabled={isRestoring || viewing.now} onClick={() => void putBack()} size="xs" type="button">
        Restore
      </Button>
    </div>
  )
}

type StepButtonProps = {
  icon: LucideIcon
  label: string
  onStep: (to: FileVersion) => void
  /** Undefined at either end. */
  to: FileVersion | undefined
}

/**
 * The button is disabled without a target. The check in the handler also lets the type of `to`
 * narrow.
 */
const StepButton = ({ icon: Icon, label, onStep, to }: StepButtonProps) => (
  <ToolbarTooltip label={label}>
    <Button disabled={!to} onClick={() => to && onStep(to)} size="icon" type="button" variant="ghost-toolbar">
      <Icon absoluteStrokeWidth size={16} strokeWidth={1.5} />
    </Button>
  </ToolbarTooltip>
)

const { fileVersions, restoreFileVersion } = rpcClient.workspace.chats
/**
 * This is both the toast's text and the mark of an undo. `restore` compares against it, so that an
 * undo doesn't offer another undo.
 */
const UNDONE = 'Undone'

/**
 * The content goes from `copy` to `file`, and `said` is the text of the toast on success.
 */
type Restore = { copy: string; file: string; said: string }

/** Restores a file from a kept copy. Resolves to whether that worked, once everything shows the result. */
function useRestoreFileVersion(chatId: ChatId | undefined): (restore: Restore) => Promise<boolean> {
  const client = useQueryClient()
  return async (asked) => chatId !== undefined && restore(client, chatId, asked)
}

/**
 * If the call fails, nothing is refreshed and the result is false.
 */
async function restore(client: QueryClient, chatId: ChatId, { copy, file, said }: Restore): Promise<boolean> {
  let restored
  try {
    restored = await restoreFileVersion.call({ copy, file, id: chatId })
  } catch (cause) {
    toast.error('Couldn’t restore that version', { cause, description: reasonOf(cause) || undefined })
    return false
  }
  // This is awaited before the toast and the result, so the row opens the file only when its new
  // content is ready.
  await showWrite(client, file, restored.facts)
  // The key has no input, so it matches the cached histories of the file and of its copies, which
  // are stored under separate paths. Nobody waits for the refetch.
  void client.invalidateQueries({ queryKey: fileVersions.key() })
  const { replaced } = restored
  // Without a `replaced` copy there is nothing that an undo could put back.
  if (replaced === undefined || said === UNDONE) toast.success(said)
  else {
    // The toast outlives the row, so this can't depend on the component.
    const undo = () => void restore(client, chatId, { copy: replaced, file, said: UNDONE })
    toast.success(said, { action: { label: 'Undo', onClick: undo } })
  }
  return true
}

/** Updates everything that shows a file after it was written. Resolves once that is done. */
async function showWrite(client: QueryClient, hostPath: string, facts: { modifiedAt: number; version: string }): Promise<void> {
  await takeInFileWrites(hostPath)
  // Decoding comes before the cache update below, because that update announces the new version to
  // the views. The version in the URL makes it the new picture that is decoded.
  if (getFileType({ filename: hostPath }) === 'image') await decoded(getComputerFileUrl({ hostPath, version: facts.version }))
  const { queryKey } = liveOptions(rpcClient.files.live.info)({ input: { path: hostPath } })
  client.setQueryData(queryKey, facts as never)
  // The query cache notifies its subscribers only after this call has returned.
  await new Promise((resolve) => setTimeout(resolve))
}

/** Decodes a picture ahead, so that it appears at once. Errors are ignored, because the picture's view shows them. */
async function decoded(url: string): Promise<void> {
  const picture = new Image()
  picture.src = url
  await picture.decode().catch(() => {})
}
