import { createContext, useContext, type ReactNode, type Ref } from 'react'
import type { CardFileVersion } from '@tesselwick/workspace/lib/transcript/card-file-versions.ts'
import { getComputerFileUrl } from '../../../../shared/app-files.ts'
import { useComputerHolding } from '../../../common/files/use-computers-holding.ts'
import { useTranscriptHostPaths } from '../../../common/files/use-host-paths.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { useFileDrag, type DraggedFile } from '../../../common/files/drag/file-drag.ts'
import { nameOf, nameOfPath } from '../../../../shared/host-path.ts'
import { FileMark } from '../../../common/file-visuals/file-mark.tsx'
import { FileTypeIcon } from '../../../common/file-visuals/file-type-icon.tsx'
import { SystemFolderIcon } from '../../../kit/icons/folder-glyph.tsx'
import { asOneLine } from '../../../kit/name-fit/fit-box.ts'
import { late } from '../../../kit/ui/late.tsx'
import { useOpenGestures } from '../../../kit/tools/open-gestures.ts'
import { MarkdownChatContext } from '../../../common/markdown/contexts.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Skeleton } from '../../../kit/ui/skeleton.tsx'
import { getFileKindLabel, getFileType, isMarkdown } from '../../../common/file-visuals/file-kinds.ts'
import { filesIn } from './files-fence.ts'
import { useFilePresence } from './use-file-presence.ts'
import { useMessageFiles } from './use-message-files.ts'
import { PathTooltip } from '../../../common/files/trail/path-tooltip.tsx'

const ThumbnailPicture = late(async () => (await import('./thumbnail-picture.tsx')).ThumbnailPicture)
const FileActionsMenu = late(async () => (await import('../open-elsewhere/file-actions-menu.tsx')).FileActionsMenu)
const CardVersions = late(async () => (await import('../versions/card-versions.tsx')).CardVersions)
const MessageCard = late(async () => (await import('../../../common/markdown/message-card/message-card.tsx')).MessageCard)

const FILE_MISSING_LABEL = 'Missing'
/** The file may well be on this computer, but in a folder that the person hasn't opened to the chat. */
const FILE_CLOSED_LABEL = 'Not open to this chat'

/** The versions of the files that the surrounding reply handed over, by the path that the reply wrote. */
export const CardFileVersionsContext = createContext<ReadonlyMap<string, CardFileVersion>>(new Map())

/** The files that a reply hands over. It shows exactly those that the reply names, whatever has happened to them since. */
export function AgentFilesBlock({ className, content }: { className?: string; content: string }) {
  const { isStreaming } = useContext(MarkdownChatContext)
  return <FilePathsGrid className={className} {...filesIn(content, isStreaming === true)} />
}

type FilePathsGridProps = { className?: string; paths: readonly string[]; pendingFilePath?: string }

export function FilePathsGrid({ className, paths, pendingFilePath }: FilePathsGridProps) {
  const { assetVersion, chatId } = useContext(MarkdownChatContext)
  const versions = useContext(CardFileVersionsContext)
  const places = useTranscriptHostPaths(paths, chatId)
  const files = paths.map((path) => cardFileOf(path, { assetVersion, place: places[path], version: versions.get(path) }))
  const messages = useMessageFiles(files.flatMap(({ path, url }) => (url && isMarkdown({ filename: path }) ? { path, url } : [])))
  if (!paths.length && pendingFilePath === undefined) return null
  const isPicture = (file: CardFile | undefined) => Boolean(file?.url) && getFileType({ filename: file?.path ?? '' }) === 'image'
  return (
    <div className={cn('grid grid-cols-2 gap-2 font-sans text-sm select-none *:col-span-2', className)} data-slot="file-cards">
      {files.map((file, at) => {
        const { path } = file
        const drafted = messages.find((message) => message.path === path)
        if (drafted)
          return (
            // The same text size as in the reply itself.
            <div className="text-base" key={path}>
              <MessageCard message={drafted.message} />
            </div>
          )
        if (path.endsWith('/')) return <FolderRowCard hostPath={places[path] ?? undefined} key={path} path={path} />
        if (places[path] !== null || file.hostPath !== undefined) {
          // Consecutive pictures are shown side by side.
          const isOfMany = isPicture(file) && (isPicture(files[at - 1]) || isPicture(files[at + 1]))
          return (
            <FileCard
              className={isOfMany ? 'col-span-1!' : undefined}
              file={file}
              isPicture={isPicture(file)}
              key={path}
              version={versions.get(path)}
            />
          )
        }
        return <UnreachableFileRowCard key={path} path={path} />
      })}
      {pendingFilePath !== undefined && <Skeleton className="h-13 rounded-xl" />}
    </div>
  )
}

type CardFile = {
  /** The path as the reply wrote it. */
  path: string
  /** What the card opens: the file itself, or the copy that was kept of it. */
  filePath: string
  /** The file's path on this computer, and the URL of its content. */
  hostPath?: string
  url?: string
}

/** A file as the reply handed it over: the copy kept at that time, or else the current file. */
function cardFileOf(
  path: string,
  { assetVersion, place, version }: { assetVersion?: string; place?: string | null; version?: CardFileVersion },
): CardFile {
  const copy = version?.changedSince ? undefined : version?.copy
  const hostPath = copy ?? place ?? undefined
  const url = hostPath && getComputerFileUrl({ hostPath, ...(copy === undefined && { version: assetVersion }) })
  return { path, filePath: copy ?? path, ...(hostPath && { hostPath }), ...(url && { url }) }
}

type FileCardProps = {
  className?: string
  file: CardFile
  /** Shows the picture itself, large enough to look at. */
  isPicture: boolean
  version?: CardFileVersion
}

/** One file. The card renders from the path alone, and checks whether the file still exists only when it is about to scroll into view. */
function FileCard({ className, file: { filePath, hostPath, path, url }, isPicture, version }: FileCardProps) {
  const { chatId } = useContext(MarkdownChatContext)
  const { isFolder, isMissing, ref } = useFilePresence(url)
  const missingLabel = useElsewhereLabel(path, isMissing) ?? FILE_MISSING_LABEL
  const name = nameOfPath(path)
  // A missing picture says so in its own place and keeps its height, so that the text below doesn't jump.
  const told = [isMissing && !isPicture ? missingLabel : getFileKindLabel({ filename: name }), version?.changedSince && 'changed since']
  const kept = hostPath !== undefined && url ? { hostPath, url } : undefined
  const here = isMissing ? undefined : kept
  const icon = <FileMark className="size-5" hostPath={here?.hostPath} name={name} />
  // The reply named it without the slash at its end.
  if (isFolder) return <FolderRowCard hostPath={hostPath} path={path} />
  return (
    <RowCard
      action={
        <>
          {version?.number !== undefined && (
            <span className="relative z-1">
              <CardVersions chatId={chatId} hostPath={hostPath} number={version.number} />
            </span>
          )}
          {!isMissing && here && (
            <span className="relative z-1">
              <FileActionsMenu file={{ filename: name, ...here }} />
            </span>
          )}
          {!isMissing && <OpenButton chatId={chatId} name={name} path={filePath} />}
        </>
      }
      className={className}
      dragged={here && { hostPath: here.hostPath, name }}
      icon={!isPicture && here ? <ThumbnailPicture className="object-cover object-top" fallback={icon} file={here} /> : icon}
      line={told.filter(Boolean).join(' · ')}
      name={name}
      picture={
        isPicture &&
        kept && (
          <>
            <ThumbnailPicture className="object-contain" fallback={icon} file={kept} size={1024} />
            {isMissing && <MissingBadge label={missingLabel} />}
          </>
        )
      }
      ref={ref}
      path={hostPath ?? path}
    />
  )
}

const MissingBadge = ({ label }: { label: string }) => (
  <span className="pointer-events-none absolute bottom-2 left-2 rounded-full bg-card px-2 py-0.5 text-xs shadow-sm">{label}</span>
)

/** Says on which other computer a file is that this one can't show. */
function useElsewhereLabel(path: string, isMissing: boolean): string | undefined {
  const { assetVersion, chatId } = useContext(MarkdownChatContext)
  const holder = useComputerHolding({ path, ...(chatId && { chatId }), ...(assetVersion && { namedIn: assetVersion }) }, isMissing)
  return holder && `On ${holder}`
}

function FolderRowCard({ hostPath, path }: { hostPath?: string; path: string }) {
  const { chatId } = useContext(MarkdownChatContext)
  const name = nameOf(path)
  return (
    <RowCard
      action={<OpenButton chatId={chatId} name={name} path={path} />}
      dragged={hostPath === undefined ? undefined : { hostPath, folders: [hostPath] }}
      icon={<SystemFolderIcon className="size-5" />}
      line="Folder"
      name={name}
      path={path}
    />
  )
}

/** A file that is on another computer or closed to the chat, so that there is nothing to open. */
function UnreachableFileRowCard({ path }: { path: string }) {
  const name = nameOfPath(path)
  return (
    <RowCard
      className="opacity-60"
      icon={<FileTypeIcon className="size-5" fileName={name} />}
      line={useElsewhereLabel(path, true) ?? FILE_CLOSED_LABEL}
      name={name}
      slot="unreachable-file"
      path={path}
    />
  )
}

type RowCardProps = {
  action?: ReactNode
  className?: string
  /** What dragging the card carries. */
  dragged?: DraggedFile
  icon: ReactNode
  line: string
  name: string
  /** Shown above the row, with a height that is known before the picture has loaded. */
  picture?: ReactNode
  ref?: Ref<HTMLDivElement>
  path: string
  slot?: string
}

const RowCard = ({ action, className, dragged, icon, line, name, picture, path, ref, slot = 'file-card' }: RowCardProps) => (
  <div
    className={cn('relative min-w-0 overflow-clip rounded-xl bg-card shadow-sm', className)}
    data-slot={slot}
    ref={ref}
    {...useFileDrag(dragged)}
  >
    {picture && <div className="relative h-60 border-b border-border bg-muted">{picture}</div>}
    <div className="flex min-h-13 min-w-0 items-center gap-3 py-2 pr-2 pl-2.5">
      {!picture && (
        <span className="relative grid h-9 w-11.5 shrink-0 place-items-center overflow-clip rounded-xs border border-border bg-card">
          {icon}
        </span>
      )}
      <PathTooltip path={path}>
        <span className="min-w-0 flex-1">
          <span className="block truncate text-base/5 font-medium">{asOneLine(name)}</span>
          <span className="block truncate text-xs text-muted-foreground tabular-nums">{line}</span>
        </span>
      </PathTooltip>
      {action}
    </div>
  </div>
)

/** Opens the file. The whole card is clickable. */
function OpenButton({ chatId, name, path }: { chatId?: string; name: string; path: string }) {
  const gestures = useOpenGestures({ kind: 'path', path, ...(chatId !== undefined && { chatId }) })
  return (
    <Button aria-label={`Open ${name}`} className="after:absolute after:inset-0 after:rounded-xl" size="sm" type="button" {...gestures}>
      Open
    </Button>
  )
}
