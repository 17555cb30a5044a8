import { ArrowRight, ChevronRight } from 'lucide-react'
import { type ReactNode, useContext, useMemo, useState } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { getComputerThumbnailUrl } from '../../../../../shared/app-files.ts'
import { folderOf, nameOf } from '../../../../../shared/host-path.ts'
import { osConventions } from '../../../../../shared/os-conventions.ts'
import { ThemeProviderContext } from '../../../../common/base/theme-provider.tsx'
import { FileMark } from '../../../../common/file-visuals/file-mark.tsx'
import { FileSystemFolderGlyph } from '../../../../common/file-visuals/folder-glyph.tsx'
import { WindowContext } from '../../../../common/tabs/context.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { formatNumber } from '../../../../kit/tools/format-number.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { Checkbox } from '../../../../kit/ui/checkbox.tsx'
import { placeOf, type GoesBack } from './files-going-back.ts'
import { type Group, groupsGoingBack } from './groups-going-back.ts'

type Opening = {
  chatId: ChatId
  /** Closes the list, which would lie over what has opened. */
  onOpened: () => void
}
/** The places of the chosen files. */
type Choice = { chosen: ReadonlySet<string>; choose: (chosen: ReadonlySet<string>) => void }
type ListProps = Opening & { files: readonly GoesBack[]; readAt: number }

/** More files than this are folded into groups. */
const MOST_UNFOLDED = 30

/** Files that go back all together. */
export function FilesGoingBack({ files, ...rest }: ListProps) {
  const groups = useMemo(() => (files.length > MOST_UNFOLDED ? groupsGoingBack(files) : undefined), [files])
  if (groups) return <Groups groups={groups} {...rest} />
  return files.length > 0 && <Rows files={files} {...rest} />
}

/** Files of which the person chooses those that go back. */
export function FilesToChoose({ files, ...rest }: ListProps & Choice) {
  const groups = useMemo(() => groupsGoingBack(files), [files])
  return (
    <section className="flex flex-col gap-2">
      <div>
        <h4 className="font-medium">Changed while a program ran</h4>
        <p className="text-xs text-pretty text-muted-foreground">
          The agent’s program may have done this, or another program, or you. Tick what to put back.
        </p>
      </div>
      {groups.length > 1 && (
        <label className="flex items-center gap-2">
          <ChoiceOf choose={rest.choose} chosen={rest.chosen} files={files} />
          All {formatNumber(files.length)}
        </label>
      )}
      <Groups groups={groups} {...rest} />
    </section>
  )
}

function ChoiceOf({ choose, chosen, files, name }: Choice & { files: readonly GoesBack[]; name?: string }) {
  const places = files.map(placeOf)
  const count = places.filter((place) => chosen.has(place)).length
  const isWhole = count === files.length
  return (
    <Checkbox
      aria-label={name}
      checked={isWhole || (count > 0 && 'indeterminate')}
      onCheckedChange={() => choose(isWhole ? chosen.difference(new Set(places)) : chosen.union(new Set(places)))}
    />
  )
}

type Listed = Omit<ListProps, 'files'> & Partial<Choice>

function Groups({ groups, ...rest }: Listed & { groups: readonly Group[] }) {
  return (
    <ul className="flex flex-col gap-1">
      {groups.map((group) => (
        <FoldedGroup group={group} key={`${group.folder} ${group.what}`} {...rest} />
      ))}
    </ul>
  )
}

function FoldedGroup({ group, ...rest }: Listed & { group: Group }) {
  const { choose, chosen } = rest
  const [isOpen, setOpen] = useState(false)
  const { files, folder, label, what } = group
  const count = `${formatNumber(files.length)} ${what}`
  const words = (
    <>
      <span className="truncate">{label}</span>
      <span className="shrink-0 text-muted-foreground tabular-nums">{count}</span>
    </>
  )
  return (
    <li>
      <div className="flex items-center gap-2" title={folder}>
        {choose && chosen ? (
          <label className="flex min-w-0 flex-1 items-center gap-2">
            <ChoiceOf choose={choose} chosen={chosen} files={files} />
            {words}
          </label>
        ) : (
          <span className="flex min-w-0 flex-1 items-center gap-2">{words}</span>
        )}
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

function Rows({ choose, chosen, files, ...rest }: Listed & { files: readonly GoesBack[] }) {
  const [count, setCount] = useState(ROWS_AT_ONCE)
  return (
    <>
      <ul className="flex flex-col gap-1">
        {files.slice(0, count).map((each) => (
          <li className="flex items-center gap-2.5" key={`${each.file} ${each.to}`}>
            {choose && chosen && <ChoiceOf choose={choose} chosen={chosen} files={[each]} name={nameOf(each.file)} />}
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

function GoingBack({ copy, file, isFolder = false, readAt, to, ...opening }: GoingBackProps) {
  const isMoved = to !== null && to !== file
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
                ? `Goes back to “${nameOf(folderOf(to))}”`
                : nameOf(folderOf(file))}
        </span>
      </span>
    </Opens>
  )
}

const FolderTile = () => (
  <span className="grid size-8 place-items-center">
    <FileSystemFolderGlyph className="size-6" />
  </span>
)

type OpensProps = Opening & { children: ReactNode; className: string; path: string }

/** Opens what the list names: a file, a folder or a kept version. */
export function Opens({ chatId, children, className, onOpened, path }: OpensProps) {
  const window = useContext(WindowContext)
  const open = () => {
    window?.openPath(path, { group: chatId })
    onOpened()
  }
  return (
    <button className={className} disabled={!window} onClick={open} title={path} type="button">
      {children}
    </button>
  )
}

/** A thumbnail of a file, or the icon of its type. */
function Thumb({ hostPath, version }: { hostPath: string; version?: number }) {
  const theme = useContext(ThemeProviderContext)?.resolvedTheme ?? 'light'
  const src = getComputerThumbnailUrl({ hostPath, size: 64, theme, version })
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
