/*
 * Draws the cards for editing, writing and reading a file. Each one takes the path from the output
 * once that can be read, falls back to the input that has arrived, and shows a placeholder while
 * neither has a path. Edits and writes can show text from the input before there is a result,
 * whereas a read shows only its path until the output arrives.
 */
import { FileAudio, FileImage, FileVideo, Folder, type LucideIcon } from 'lucide-react'
import type { ReadFileOutput } from '@tesselwick/workspace/lib/agent-tools/tools/files.ts'
import type { ToolCardProps } from '../../../../common/chats/contexts.ts'
import { StepSentence } from '../step-sentence.tsx'
import { FilePathButton, FileToolCard } from '../tool-card/file-tool-card.tsx'
import { ToolCardCode } from '../tool-card/tool-card-code.tsx'
import { ToolCardSection } from '../tool-card/tool-card-section.tsx'
import { ToolCard, ToolCardEmpty, ToolCardHeader } from '../tool-card/tool-card.tsx'
import { toolInputOf, toolOutputOf } from './call-fields.ts'

export function ToolEditFile({ chatId, part }: ToolCardProps) {
  const input = toolInputOf('edit_file', part)
  const edited = toolOutputOf('edit_file', part)
  const filePath = edited?.filePath ?? input.filePath ?? ''
  if (!filePath) return <ToolCardEmpty message="The file being edited has not arrived yet." />
  const file = { chatId, filePath, modifiedAt: edited?.modifiedAt }
  if (edited?.diff) return <FileToolCard {...file} content={hunksOf(edited.diff)} language="diff" />
  // Until an output brings a diff, the card shows `newString` as plain content rather than as a
  // patch.
  return <FileToolCard {...file} content={input.newString ?? ''} />
}

/** A patch without the lines that name the file, because the card already does. */
function hunksOf(patch: string): string {
  // The `m` flag lets `^` match at the start of each line, so this finds the first hunk header. In
  // "--- a\n+++ b\n@@ -1 +1 @@" that is index 12, and the slice drops both name lines. Changed and
  // unchanged lines inside a hunk start with a plus, a minus or a space, so they can't match. A
  // patch without a header is kept whole.
  const first = patch.search(/^@@/m)
  return (first < 0 ? patch : patch.slice(first)).trimEnd()
}

export function ToolWriteFile({ chatId, part }: ToolCardProps) {
  const input = toolInputOf('write_file', part)
  const written = toolOutputOf('write_file', part)
  const filePath = written?.filePath ?? input.filePath ?? ''
  if (!filePath) return <ToolCardEmpty message="The file being written has not arrived yet." />
  return <FileToolCard chatId={chatId} content={input.content ?? ''} filePath={filePath} modifiedAt={written?.modifiedAt} />
}

/** The part of a file or folder that the agent has read. */
export function ToolReadFile({ chatId, part }: ToolCardProps) {
  const read = toolOutputOf('read_file', part)
  const filePath = read?.filePath ?? toolInputOf('read_file', part).filePath ?? ''
  if (!filePath) return <ToolCardEmpty message="The file being read has not arrived yet." />
  if (read?.state === 'does-not-exist') return <StepSentence>That file isn’t there.</StepSentence>
  if (read?.state === 'text') return <FileToolCard chatId={chatId} content={read.content} filePath={filePath} />
  // The remaining states land here, and so does a call without an output. The latter shows just
  // the path, because the icon, the fact and the content below all depend on `read`.
  return (
    <ToolCard>
      <ToolCardHeader className="border-b-0">
        <FilePathButton chatId={chatId} icon={read && ICONS[read.state]} isFolder={read?.state === 'folder'} path={filePath} />
        {read && <span className="ml-auto shrink-0 text-xs text-muted-foreground tabular-nums">{factOf(read)}</span>}
      </ToolCardHeader>
      {read?.state === 'folder' && read.entries.length > 0 && (
        <ToolCardSection className="border-t border-border" collapsedHeight={256} copyText={read.entries.join('\n')}>
          <ToolCardCode code={read.entries.join('\n')} />
        </ToolCardSection>
      )}
      {read?.state === 'image' && read.base64Data && (
        <div className="border-t border-border">
          <img
            alt=""
            className="mx-auto block max-h-80 max-w-full object-contain"
            height={read.viewHeight}
            src={`data:${read.mimeType};base64,${read.base64Data}`}
            width={read.viewWidth}
          />
        </div>
      )}
    </ToolCard>
  )
}

/**
 * States that are missing here, such as 'pdf', pass no icon to FilePathButton.
 */
const ICONS: Partial<Record<ReadFileOutput['state'], LucideIcon>> = { audio: FileAudio, folder: Folder, image: FileImage, video: FileVideo }

function factOf(read: ReadFileOutput): string {
  switch (read.state) {
    case 'folder':
      return read.totalEntries === 1 ? '1 item' : `${read.totalEntries} items`
    case 'image':
      // A missing or zero side gives "Image" instead of a size such as "0 × 600". The picture
      // itself is laid out with `viewWidth` and `viewHeight`, which are separate values.
      return read.width && read.height ? `${read.width} × ${read.height}` : 'Image'
    case 'pdf':
      return 'PDF'
    case 'audio':
      return 'Sound'
    case 'video':
      return 'Film'
    case 'not-shown':
      return 'Couldn’t be shown'
    // ToolReadFile returns before it calls this for these two states. They are listed so that the
    // switch covers the whole union and a string is returned for each state.
    case 'text':
    case 'does-not-exist':
      return ''
  }
}
