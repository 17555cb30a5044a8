/*
 * Lists a file's versions in two forms, as a plain list of buttons and as a submenu of a dropdown.
 * Both draw the same line for a version and share the rules for which one is marked as shown and
 * which can be opened. The plain list gets its history from the caller and only reports the pick,
 * while the submenu fetches the history and opens the version itself.
 */
import { Check, History } from 'lucide-react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { nameOfPath } from '../../../../shared/host-path.ts'
import { formatRelativeTime } from '../../../kit/tools/relative-time.ts'
import { useNow } from '../../../kit/hooks/use-now.ts'
import { DropdownMenuItem, DropdownMenuSub, DropdownMenuSubContent, DropdownMenuSubTrigger } from '../../../kit/ui/dropdown-menu.tsx'
import { useFileVersions, useOpenVersion, type FileVersion, type FileVersionHistory, type OnOpenVersion } from './use-file-versions.ts'
import { VersionTag } from './version-marks.tsx'
import { lineOf } from './version-words.ts'

type VersionsListProps = {
  history: FileVersionHistory
  /**
   * The list doesn't open anything itself, so the caller decides what a pick does.
   */
  onPick: (version: FileVersion) => void
  /** The path of what the pane shows, which is the file or one of its copies. */
  path: string
}

/** A file's versions, the newest first. */
export function VersionsList({ history: { file, versions, viewing }, onPick, path }: VersionsListProps) {
  // The time is read once here and passed down, so that all rows count their age from the same
  // moment.
  const today = useNow().getTime()
  return (
    <div className="flex min-h-0 flex-col" data-slot="versions-list">
      <h3 className="px-3 pt-2.5 pb-1 text-xs font-medium text-muted-foreground">Versions from this chat</h3>
      <ul className="min-h-0 overflow-y-auto p-1">
        {versions.map((version) => (
          <VersionRow
            isShown={isVersionShown(version, path, viewing)}
            key={`${version.number} ${version.hash}`}
            name={nameOfPath(file)}
            onPick={() => onPick(version)}
            today={today}
            version={version}
          />
        ))}
      </ul>
    </div>
  )
}

/** Whether the pane shows this version. `path` is that of the file or one of its copies. */
const isVersionShown = ({ copy, now }: FileVersion, path: string, viewing: FileVersionHistory['viewing']) =>
  copy !== undefined && (copy === path || (now && !viewing))

/** The versions as a submenu, for a row that has no room for their button. Renders nothing if the chat has kept none. */
export function FileVersionsMenu({ chatId, onOpen, path }: { chatId: ChatId; onOpen: OnOpenVersion; path: string }) {
  const { data: history } = useFileVersions(chatId, path)
  // The history may still be missing here. The returned function does nothing in that case, and
  // the hook has to run before the early return below.
  const open = useOpenVersion(chatId, history, onOpen)
  const today = useNow().getTime()
  if (!history) return null
  return (
    <DropdownMenuSub>
      <DropdownMenuSubTrigger>
        <History size={16} />
        Versions
      </DropdownMenuSubTrigger>
      <DropdownMenuSubContent className="w-72">
        {history.versions.map((version) => (
          <DropdownMenuItem disabled={!isReadable(version)} key={`${version.number} ${version.hash}`} onClick={() => open(version)}>
            <VersionLine
              isShown={isVersionShown(version, path, history.viewing)}
              name={nameOfPath(history.file)}
              today={today}
              version={version}
            />
          </DropdownMenuItem>
        ))}
      </DropdownMenuSubContent>
    </DropdownMenuSub>
  )
}

/**
 * The current version needs no copy, because opening it opens the file itself. An older one
 * without a copy has nothing to open, so it is listed but disabled.
 */
const isReadable = ({ copy, now }: FileVersion) => copy !== undefined || now

/**
 * `isShown` follows the pane's path. If v3 is current and has a copy, the file's own path marks
 * v3. The path of v2's copy marks only v2, because a version is being viewed then and v3 no longer
 * counts by being current.
 */
type VersionLineProps = { isShown: boolean; name: string; today: number; version: FileVersion }
type VersionRowProps = VersionLineProps & { onPick: () => void }

/**
 * Everything except `onPick` is passed on unchanged, so a button here and an item of the submenu
 * show the same line.
 */
function VersionRow({ onPick, ...line }: VersionRowProps) {
  const { isShown, version } = line
  return (
    <li>
      <button
        aria-current={isShown || undefined}
        className={cn(
          'flex w-full min-w-0 items-center gap-2 rounded-sm px-2 py-1.5 text-left text-sm outline-none hover:bg-accent focus-visible:bg-accent disabled:opacity-50 disabled:hover:bg-transparent',
          isShown && 'bg-brand-soft',
        )}
        disabled={!isReadable(version)}
        onClick={onPick}
        type="button"
      >
        <VersionLine {...line} />
      </button>
    </li>
  )
}

/**
 * The parts come without a wrapper, so that they become direct flex children of the button around
 * them. The text falls back to the file's name when a version has an empty line, as a reply
 * without a label does.
 */
function VersionLine({ isShown, name, today, version }: VersionLineProps) {
  const { at, now, number } = version
  return (
    <>
      <VersionTag number={number} />
      <span className="min-w-0 flex-1">
        <span className="block truncate">{lineOf(version) || name}</span>
        <span className="block truncate text-xs text-muted-foreground tabular-nums">
          {now && 'Current version · '}
          {formatRelativeTime(at, today)}
        </span>
      </span>
      {isShown && <Check aria-hidden className="shrink-0 text-brand-ink" size={14} strokeWidth={2} />}
    </>
  )
}
