import { File, Folder } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { getComputerFileUrl } from '../../../../shared/app-files.ts'
import { useTranscriptHostPaths } from '../../../hooks/use-host-paths.ts'
import { folderLabel } from '../../composer/attachments/attached-item.ts'
import { fileTint } from '../../composer/attachments/file-tint.ts'
import { useOpenGestures, type OpenTarget } from '../../links/open-gestures.ts'

type SentFiles = DataParts['attachments']['files']

/** The files that a message carried, as far as their places on this computer are known. */
export function SentFileChips({ chatId, files }: { chatId: string; files: SentFiles }) {
  const places = useTranscriptHostPaths(
    files.map(({ filePath }) => filePath),
    chatId,
  )
  return files.map((file) => {
    const { filePath, filename, mimeType, modifiedAt } = file
    const hostPath = places[filePath]
    if (!hostPath) return null
    const picture = mimeType.startsWith('image/') ? getComputerFileUrl({ hostPath, version: modifiedAt }) : ''
    return (
      <SentItem key={filePath} label={filename} target={{ kind: 'path', path: filePath, chatId }} title={hostPath}>
        <SentFileMark filename={filename} picture={picture} />
      </SentItem>
    )
  })
}

/** A picture's own look, or the icon of a file's type. */
function SentFileMark({ filename, picture }: { filename: string; picture: string }) {
  const [failed, setFailed] = useState('')
  if (picture && failed !== picture)
    return (
      <img
        alt=""
        className="size-4 shrink-0 rounded-xs object-contain"
        decoding="async"
        loading="lazy"
        onError={() => setFailed(picture)}
        src={picture}
      />
    )
  return <File absoluteStrokeWidth className="shrink-0" size={16} strokeWidth={1.5} style={{ color: fileTint(filename) }} />
}

/** The folders that a message gave the agent. What it may do there belongs to the chat, not to the message. */
export const SentFolderChips = ({ folders }: { folders: readonly { path: string }[] }) =>
  folders.map(({ path }) => (
    <SentItem key={path} label={folderLabel(path)} target={{ kind: 'path', path: /[\\/]$/.test(path) ? path : `${path}/` }} title={path}>
      <Folder absoluteStrokeWidth className="shrink-0 text-muted-foreground" size={16} strokeWidth={1.5} />
    </SentItem>
  ))

type SentItemProps = { children: ReactNode; label: string; target: OpenTarget; title: string }

function SentItem({ children, label, target, title }: SentItemProps) {
  const gestures = useOpenGestures(target)
  return (
    <button
      className="inline-flex h-7 max-w-60 items-center gap-1.75 rounded-md bg-card px-2 text-sm inset-ring inset-ring-border transition-colors hover:bg-accent"
      title={title}
      type="button"
      {...gestures}
    >
      {children}
      <span className="truncate">{label}</span>
    </button>
  )
}
