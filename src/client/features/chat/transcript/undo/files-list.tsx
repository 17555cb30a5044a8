/*
 * Lists the files that an undo would restore, each with what will happen to it. `FilesGoingBack`
 * picks between plain rows and groups that unfold into the same rows, and `Rows` draws them in
 * portions. Each row is a button through `Opens`, which opens the path in the app's window and
 * then tells the owner to close the list. `chatId`, `onOpened` and `readAt` are handed down
 * unchanged through all levels.
 */
import { ArrowRight, ChevronRight } from 'lucide-react'
import { type ReactNode, useContext, useMemo, useState } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { getComputerThumbnailUrl } from '../../../../../shared/app-files.ts'
import { folderLabel, folderOf, nameOf } from '../../../../../shared/host-path.ts'
import { osConventions } from '../../../../../shared/os-conventions.ts'
import { ThemeProviderContext } from '../../../../common/base/theme-provider.tsx'
import { FileMark } from '../../../../common/file-visuals/file-mark.tsx'
import { FileSystemFolderGlyph } from '../../../../common/file-visuals/folder-glyph.tsx'
import { WindowContext } from '../../../../common/tabs/context.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { formatNumber } from '../../../../kit/tools/format-number.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import type { GoesBack } from './files-going-back.ts'
import { type Group, groupsGoingBack } from './groups-going-back.ts'
import { PathTooltip } from '../../../../common/files/trail/path-tooltip.tsx'

type Opening = {
  chatId: ChatId
  /** Closes the list, which would lie over what has opened. */
  onOpened: () => void
}
/**
 * `readAt` is when the plan was last read. It becomes the version of the thumbnails of current
 * files, so they are asked for anew after another read. Kept copies are drawn without a version.
 */
type ListProps = Opening & { files: readonly GoesBack[]; readAt: number }

/** More files than this are folded into groups. */
const MOST_UNFOLDED = 30

/** Files that go back all together. */
export function FilesGoingBack({ files, ...rest }: ListProps) {
  // Exactly 30 files are still plain rows; 31 are grouped. The grouping walks all paths, so it is
  // redone only when `files` is another array.
  const groups = useMemo(() => (files.length > MOST_UNFOLDED ? groupsGoingBack(files) : undefined), [files])
  if (groups) return <Groups groups={groups} {...rest} />
  return files.length > 0 && <Rows files={files} {...rest} />
}

type Listed = Omit<ListProps, 'files'>

/**
 * One folder can have several groups, such as renamed and moved files, so the key needs `what` as
 * well as the folder.
 */
function Groups({ groups, ...rest }: Listed & { groups: readonly Group[] }) {
  return (
    <ul className="flex flex-col gap-1">
      {groups.map((group) => (
        <FoldedGroup group={group} key={`${group.folder} ${group.what}`} {...rest} />
      ))}
    </ul>
  )
}

/**
 * Its rows exist only while it is open. Closing a group therefore also forgets how many rows had
 * been shown, and it opens again with the first portion.
 */
function FoldedGroup({ group, ...rest }: Listed & { group: Group }) {
  const [isOpen, setOpen] = useState(false)
  const { files, folder, label, what } = group
  const count = `${formatNumber(files.length)} ${what}`
  return (
    <li>
      <div className="flex items-center gap-2">
        <PathTooltip path={folder}>
          <span className="flex min-w-0 flex-1 items-center gap-2">
            <span className="truncate">{label}</span>
            <span className="shrink-0 text-muted-foreground tabular-nums">{count}</span>
          </span>
        </PathTooltip>
        <Button
          aria-expanded={isOpen}
          aria-label={`Files in ${label}: ${count}`}
          onClick={() => setOpen(!isOpen)}
          size="icon-sm"
          type="button"
          variant="ghost"
        >
          <ChevronRight absoluteStrokeWidth aria-hidden className={cn(isOpen && 'rotate-90')} size={14} strokeWidth={1.5} />
        </Button>
      </div>
      {isOpen && <Rows files={files} {...rest} />}
    </li>
  )
}

/** Drawing thousands of rows at once would hold up the window. */
const ROWS_AT_ONCE = 50

function Rows({ files, ...rest }: Listed & { files: readonly GoesBack[] }) {
  // Only grows. With 120 files, 50 are drawn at first, 100 after one click and all 120 after the
  // second, when the button goes away. The row's key includes `to` because a plan may hold one
  // file with two different destinations.
  const [count, setCount] = useState(ROWS_AT_ONCE)
  return (
    <>
      <ul className="flex flex-col gap-1">
        {files.slice(0, count).map((each) => (
          <li className="flex items-center gap-2.5" key={`${each.file} ${each.to}`}>
            <GoingBack {...rest} {...each} />
          </li>
        ))}
      </ul>
      {files.length > count && (
        <Button onClick={() => setCount(count + ROWS_AT_ONCE)} size="sm" type="button" variant="ghost">
          Show more
        </Button>
      )}
    </>
  )
}

type GoingBackProps = Opening & GoesBack & { readAt: number }

/**
 * `opening` also catches the fields of `GoesBack` that aren't named here, such as `isPart`.
 * `Opens` takes out only the props it knows, so none of them end up on the button element.
 */
function GoingBack({ copy, file, isFolder = false, readAt, to, ...opening }: GoingBackProps) {
  // A null `to` means that the file was new and has no place to return to, so it must not count as
  // moved.
  const isMoved = to !== null && to !== file
  // Tells a rename from a move. `/me/a/trip 1.jpg` going to `/me/a/1.jpg` gets its old name back;
  // going to `/me/1.jpg`, it is said to go back to the other folder.
  const isSameFolder = isMoved && folderOf(to) === folderOf(file)
  return (
    <Opens
      className="-mx-1.5 flex min-w-0 flex-1 items-center gap-2.5 rounded-sm px-1.5 py-0.5 text-left hover:bg-accent"
      path={file}
      {...opening}
    >
      <span className="flex shrink-0 items-center gap-1 text-muted-foreground">
        {isFolder ? <FolderTile /> : <Thumb hostPath={file} version={readAt} />}
        {copy !== undefined && (
          <>
            <ArrowRight absoluteStrokeWidth aria-hidden size={12} strokeWidth={1.5} />
            <Thumb hostPath={copy} />
          </>
        )}
      </span>
      <span className="min-w-0">
        <span className="block truncate">{nameOf(file)}</span>
        <span className="block truncate text-xs text-muted-foreground">
          {to === null
            ? `New: goes to the ${osConventions().trash}`
            : isSameFolder
              ? `Gets its old name “${nameOf(to)}” back`
              : isMoved
                ? `Goes back to “${folderLabel(folderOf(to))}”`
                : folderLabel(folderOf(file))}
        </span>
      </span>
    </Opens>
  )
}

/**
 * As large as `Thumb`, so that names line up in a list of both files and folders.
 */
const FolderTile = () => (
  <span className="grid size-8 place-items-center">
    <FileSystemFolderGlyph className="size-6" />
  </span>
)

type OpensProps = Opening & { children: ReactNode; className: string; path: string }

/** Opens what the list names: a file, a folder or a kept version. */
export function Opens({ chatId, children, className, onOpened, path }: OpensProps) {
  // The app's window from the context, which hides the browser's global of that name here. Without
  // one there is nowhere to open a path, so the button is disabled.
  const window = useContext(WindowContext)
  const open = () => {
    // Opened under the chat's group. `onOpened` follows in the same click, without waiting for
    // anything.
    window?.openPath(path, { group: chatId })
    onOpened()
  }
  return (
    <PathTooltip path={path}>
      <button className={className} disabled={!window} onClick={open} type="button">
        {children}
      </button>
    </PathTooltip>
  )
}

/** A thumbnail of a file, or the icon of its type. */
function Thumb({ hostPath, version }: { hostPath: string; version?: number }) {
  const theme = useContext(ThemeProviderContext)?.resolvedTheme ?? 'light'
  const src = getComputerThumbnailUrl({ hostPath, size: 64, theme, version })
  // Holds the address that failed, not just a flag. When the theme or version gives another
  // address, the image is tried again, while the type icon beneath shows in the meantime.
  const [failed, setFailed] = useState<string>()
  return (
    <span className="relative grid size-8 shrink-0 place-items-center overflow-clip rounded-xs bg-muted inset-ring inset-ring-border">
      <FileMark className="size-5" hostPath={hostPath} name={nameOf(hostPath)} />
      {src && failed !== src && (
        // Hide the image until it has loaded.
        <img
          alt=""
          className="absolute inset-px bg-card object-contain"
          draggable={false}
          loading="lazy"
          onError={() => setFailed(src)}
          src={src}
        />
      )}
    </span>
  )
}
