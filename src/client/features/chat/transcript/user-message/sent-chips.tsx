import { Folder } from 'lucide-react'
import { useContext, useState } from 'react'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { getComputerFileUrl, getComputerThumbnailUrl } from '../../../../../shared/app-files.ts'
import { useTranscriptHostPaths } from '../../../../common/files/use-host-paths.ts'
import { folderLabel } from '../../../../../shared/host-path.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { useFileDrag } from '../../../../common/files/drag/file-drag.ts'
import { useOpenGestures } from '../../../../kit/tools/open-gestures.ts'
import { AttachedFilePreview } from '../../tool-cards/attached-file.tsx'
import { ThemeProviderContext } from '../../../../common/base/theme-provider.tsx'
import { PathTooltip } from '../../../../common/files/trail/path-tooltip.tsx'

type SentFiles = DataParts['attachments']['files']

/** The files attached to a message, as far as their locations on this computer are known. */
export function SentFileChips({ chatId, files }: { chatId: string; files: SentFiles }) {
  const places = useTranscriptHostPaths(
    files.flatMap((file) => (isUnderWay(file) ? [] : file.filePath)),
    chatId,
  )
  const drawn = (file: SentFiles[number]) => {
    // Until a file can be shown, reserve its space, so that the text below doesn't move.
    const height = isPicture(file) ? PICTURE_HEIGHT : 'h-7'
    if (isUnderWay(file)) {
      return (
        <span className={cn('flex items-end', height)} key={file.filePath}>
          <AttachedFilePreview filename={file.filename} mimeType={file.mimeType} />
        </span>
      )
    }
    const hostPath = places[file.filePath]
    if (hostPath === undefined) return <span aria-hidden className={height} key={file.filePath} />
    return hostPath && <SentFileChip chatId={chatId} file={file} hostPath={hostPath} key={file.filePath} />
  }
  const pictures = files.filter(isPicture)
  return (
    <>
      {files.filter((file) => !isPicture(file)).map(drawn)}
      {/* Pictures are taller than chips, so they have rows of their own. */}
      {pictures.length > 0 && <div className="flex w-full flex-wrap justify-end gap-1.5">{pictures.map(drawn)}</div>}
    </>
  )
}

/** The message is still being sent, so the agent has no path to the file, and there is nothing to open. */
const isUnderWay = ({ agentPath }: SentFiles[number]) => agentPath === ''

const isPicture = ({ mimeType }: SentFiles[number]) => mimeType.startsWith('image/')
const PICTURE_HEIGHT = 'h-16'

type SentFileChipProps = { chatId: string; file: SentFiles[number]; hostPath: string }

function SentFileChip({ chatId, file, hostPath }: SentFileChipProps) {
  const { filePath, filename, mimeType, modifiedAt } = file
  const gestures = useOpenGestures({ kind: 'path', path: filePath, chatId })
  const theme = useContext(ThemeProviderContext)?.resolvedTheme ?? 'light'
  const drag = useFileDrag({ hostPath })
  const picture = isPicture(file) ? getComputerThumbnailUrl({ hostPath, size: 512, theme, version: modifiedAt }) : ''
  const [failed, setFailed] = useState<string>()
  if (picture && picture !== failed)
    return (
      <button
        className="max-w-60 min-w-8 overflow-hidden rounded-md bg-card inset-ring inset-ring-border"
        data-host-path={hostPath}
        data-slot="sent-picture"
        title={filename}
        type="button"
        {...gestures}
        {...drag}
      >
        <img
          alt={filename}
          className={cn('aspect-[auto_4/3] w-auto object-cover', PICTURE_HEIGHT)}
          draggable={false}
          onError={({ currentTarget }) => {
            currentTarget.hidden = true
            setFailed(picture)
          }}
          src={picture}
        />
      </button>
    )
  const url = getComputerFileUrl({ hostPath, version: modifiedAt })
  return <AttachedFilePreview {...gestures} filename={filename} hostPath={hostPath} mimeType={mimeType} url={url} />
}

/** The folders that a message gave the agent. What the agent may do in them belongs to the chat, not to the message. */
export const SentFolderChips = ({ folders }: { folders: readonly { path: string }[] }) =>
  folders.map(({ path }) => <SentFolderChip key={path} path={path} />)

function SentFolderChip({ path }: { path: string }) {
  const gestures = useOpenGestures({ kind: 'path', path: /[\\/]$/.test(path) ? path : `${path}/` })
  return (
    <PathTooltip path={path}>
      <button
        className="inline-flex h-7 max-w-60 items-center gap-1.75 rounded-md bg-card px-2 text-sm inset-ring inset-ring-border transition-colors hover:bg-accent"
        type="button"
        {...gestures}
      >
        <Folder absoluteStrokeWidth className="shrink-0 text-muted-foreground" size={16} strokeWidth={1.5} />
        <span className="truncate">{folderLabel(path)}</span>
      </button>
    </PathTooltip>
  )
}
