/*
 * Words the answer as one line with a key icon, and for a folder offers the full path in a
 * tooltip.
 */
import { KeyRound } from 'lucide-react'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { permissionAnswerSentence } from '@tesselwick/workspace/lib/transcript/permission-answer.ts'
import { folderLabel } from '../../../../../shared/host-path.ts'
import { RowLine } from '../activity-row/row-line.tsx'
import { RowGlyph } from './change-card.tsx'
import { PathTooltip } from '../../../../common/files/trail/path-tooltip.tsx'

/** The person's answer to a permission card, shown among the steps of the work that waited for it. */
export function PermissionAnswerNote({ part: { data } }: { part: DataPart<'permissionAnswer'> }) {
  // Only a folder's name is shortened for the sentence; other kinds are quoted as they are. The
  // tooltip therefore gets a path only for folders, and undefined otherwise.
  const sentence = permissionAnswerSentence(data, (name) => `“${data.kind === 'folder' ? folderLabel(name) : name}”`)
  return (
    <RowLine
      label={
        <PathTooltip path={data.kind === 'folder' ? data.target : undefined}>
          <span>{sentence}</span>
        </PathTooltip>
      }
      mark={<RowGlyph icon={KeyRound} />}
    />
  )
}
