import { useContext, useState } from 'react'
import { getComputerFileUrl } from '../../../../shared/app-files.ts'
import { nameOfPath } from '../../../../shared/host-path.ts'
import { useTranscriptHostPaths } from '../../../common/files/use-host-paths.ts'
import { useFileDrag } from '../../../common/files/drag/file-drag.ts'
import { useOpenGestures } from '../../../kit/tools/open-gestures.ts'
import { MarkdownChatContext } from '../../../common/markdown/contexts.ts'
import { FileLink } from '../../../common/markdown/file-link.tsx'
import { ArrivingImage } from '../../../common/markdown/images.tsx'
import { PathTooltip } from '../../../common/files/trail/path-tooltip.tsx'

/** A picture from the chat's files within a reply's text. If it can't be shown, a link to the file takes its place. */
export function ReplyPicture({ alt, path }: { alt: string; path: string }) {
  const { assetVersion, chatId, isStreaming = false } = useContext(MarkdownChatContext)
  const hostPath = useTranscriptHostPaths([path], chatId)[path]
  const gestures = useOpenGestures({ kind: 'path', path, ...(chatId !== undefined && { chatId }) })
  const drag = useFileDrag(hostPath ? { hostPath } : undefined)
  const [failed, setFailed] = useState<string>()
  const src = hostPath && getComputerFileUrl({ hostPath, version: assetVersion })
  // Try again once the reply is complete, because the file may have been named before it was written.
  const attempt = `${isStreaming} ${src}`
  if (hostPath === undefined) return null
  if (!src || failed === attempt) return <FileLink path={path}>{alt || nameOfPath(path)}</FileLink>
  return (
    <PathTooltip path={path}>
      <button className="inline-block max-w-full cursor-zoom-in align-bottom" type="button" {...gestures} {...drag}>
        <ArrivingImage
          alt={alt || nameOfPath(path)}
          className="max-h-120 w-auto"
          draggable={false}
          key={attempt}
          onError={() => setFailed(attempt)}
          src={src}
        />
      </button>
    </PathTooltip>
  )
}
