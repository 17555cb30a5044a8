import { Folder } from 'lucide-react'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { getComputerFileUrl } from '../../../../shared/app-files.ts'
import { useTranscriptHostPaths } from '../../../hooks/use-host-paths.ts'
import { displayPath, folderLabel } from '../../../../shared/host-path.ts'
import { api } from '../../../lib/bridge-api.ts'
import { useOpenGestures } from '../../links/open-gestures.ts'
import { AttachedFilePreview } from '../../message-part/attached-file.tsx'

type SentFiles = DataParts['attachments']['files']

/** The files that a message carried, as far as their places on this computer are known. */
export function SentFileChips({ chatId, files }: { chatId: string; files: SentFiles }) {
  const places = useTranscriptHostPaths(
    files.flatMap((file) => (isUnderWay(file) ? [] : file.filePath)),
    chatId,
  )
  return files.map((file) => {
    if (isUnderWay(file)) return <AttachedFilePreview filename={file.filename} key={file.filePath} mimeType={file.mimeType} />
    const hostPath = places[file.filePath]
    // Its place is being looked up: the words below stay where they are as it comes.
    if (hostPath === undefined) return <span aria-hidden className="h-7" key={file.filePath} />
    return hostPath && <SentFileChip chatId={chatId} file={file} hostPath={hostPath} key={file.filePath} />
  })
}

/** Its message is still being sent: the agent has no path to it, and there is nothing to open. */
const isUnderWay = ({ agentPath }: SentFiles[number]) => agentPath === ''

type SentFileChipProps = { chatId: string; file: SentFiles[number]; hostPath: string }

function SentFileChip({ chatId, file: { filePath, filename, mimeType, modifiedAt }, hostPath }: SentFileChipProps) {
  const gestures = useOpenGestures({ kind: 'path', path: filePath, chatId })
  const url = getComputerFileUrl({ hostPath, version: modifiedAt })
  return <AttachedFilePreview {...gestures} filename={filename} hostPath={hostPath} mimeType={mimeType} url={url} />
}

/** The folders that a message gave the agent. What it may do there belongs to the chat, not to the message. */
export const SentFolderChips = ({ folders }: { folders: readonly { path: string }[] }) =>
  folders.map(({ path }) => <SentFolderChip key={path} path={path} />)

function SentFolderChip({ path }: { path: string }) {
  const gestures = useOpenGestures({ kind: 'path', path: /[\\/]$/.test(path) ? path : `${path}/` })
  return (
    <button
      className="inline-flex h-7 max-w-60 items-center gap-1.75 rounded-md bg-card px-2 text-sm inset-ring inset-ring-border transition-colors hover:bg-accent"
      title={displayPath(path, api?.homeDir)}
      type="button"
      {...gestures}
    >
      <Folder absoluteStrokeWidth className="shrink-0 text-muted-foreground" size={16} strokeWidth={1.5} />
      <span className="truncate">{folderLabel(path)}</span>
    </button>
  )
}
