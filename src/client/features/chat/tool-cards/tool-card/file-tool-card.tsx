import { FileText, type LucideIcon } from 'lucide-react'
import type { MouseEvent } from 'react'
import { EXTENSION_MAP } from '../../../../../shared/syntax-highlight-names.ts'
import { useTranscriptHostPaths } from '../../../../common/files/use-host-paths.ts'
import { useFileDrag } from '../../../../common/files/drag/file-drag.ts'
import { CLOCK_TIME } from '../../../../kit/tools/format-time.ts'
import { formatAbsoluteTime } from '../../../../kit/tools/relative-time.ts'
import { useOpenGestures } from '../../../../kit/tools/open-gestures.ts'
import { useToolCallSession } from '../../../../common/chats/contexts.ts'
import { ToolCardCode } from './tool-card-code.tsx'
import { ToolCardSection } from './tool-card-section.tsx'
import { ToolCard, ToolCardHeader } from './tool-card.tsx'
import { PathTooltip } from '../../../../common/files/trail/path-tooltip.tsx'

const COLLAPSED_PX = 320
/** Files in which a paragraph is usually a single line. */
const PROSE_FILE = /\.(?:markdown|mdx?|txt)$/i

type FileToolCardProps = {
  chatId?: string
  content: string
  filePath: string
  /** Defaults to the language that the file's name suggests. */
  language?: string
  /** When the file was written, if it was. The card then shows the version of that time. */
  modifiedAt?: number
}

/** A file that a call read, wrote or edited. */
export function FileToolCard({ chatId, content, filePath, language = languageOfPath(filePath), modifiedAt }: FileToolCardProps) {
  const { isStreaming } = useToolCallSession()
  return (
    <ToolCard>
      <ToolCardHeader>
        <FilePathButton chatId={chatId} path={filePath} />
        {modifiedAt !== undefined && (
          <time className="ml-auto shrink-0 text-xs text-muted-foreground tabular-nums" title={formatAbsoluteTime(modifiedAt)}>
            {CLOCK_TIME.format(modifiedAt)}
          </time>
        )}
      </ToolCardHeader>
      {content && (
        <ToolCardSection
          collapsedHeight={COLLAPSED_PX}
          copyText={content}
          showsEnd={isStreaming}
          startsWrapped={PROSE_FILE.test(filePath)}
          wrappable
        >
          <ToolCardCode code={content} language={language} />
        </ToolCardSection>
      )}
    </ToolCard>
  )
}

type FilePathButtonProps = { chatId?: string; icon?: LucideIcon; isFolder?: boolean; path: string }

/**
 * A file's name, followed by its folder. The name comes first because it is what people look for, and it stays when there isn't enough
 * space.
 */
export function FilePathButton({ chatId, icon: Icon = FileText, isFolder = false, path }: FilePathButtonProps) {
  const gestures = useOpenGestures({ kind: 'path', path, ...(chatId === undefined ? {} : { chatId }) })
  const place = useTranscriptHostPaths([path], chatId)[path]
  const drag = useFileDrag(place ? { hostPath: place, folders: isFolder ? [place] : [] } : undefined)
  const name = path.split(/[\\/]/).findLast(Boolean) ?? path
  // A path in the chat's own folder starts with a dot, which is left out.
  const folder = path
    .slice(0, path.lastIndexOf(name))
    .replace(/^\.[\\/]+/, '')
    .replace(/(?<=.)[\\/]+$/, '')
  return (
    <PathTooltip path={place ?? path}>
      <button
        className="flex min-w-0 items-baseline gap-2 text-left"
        onAuxClick={gestures.onAuxClick}
        onClick={(event: MouseEvent) => gestures.onClick(event)}
        onContextMenu={gestures.onContextMenu}
        type="button"
        {...drag}
      >
        <Icon absoluteStrokeWidth aria-hidden className="shrink-0 self-center text-muted-foreground" size={14} strokeWidth={1.5} />
        <span className="truncate font-medium">{name}</span>
        {folder && <span className="min-w-0 shrink-[99] truncate text-xs text-muted-foreground">{folder}</span>}
      </button>
    </PathTooltip>
  )
}

function languageOfPath(path: string): string | undefined {
  const name = path.split(/[\\/]/).at(-1)?.toLowerCase() ?? ''
  return EXTENSION_MAP.get(name.includes('.') ? (name.split('.').at(-1) ?? '') : name)
}
