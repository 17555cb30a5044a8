/*
 * Renders the two contents a card can have: one note with its words, or a list of notes to choose
 * from. A note's body is loaded when its card renders, so the heading from the note itself appears
 * first and the words follow. Choosing from the list only calls `onOpen`; the caller decides what
 * happens to the card.
 */
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DeveloperNote } from '@tesselwick/workspace/lib/transcript/developer-notes.ts'
import { CopyLabelButton } from '../../../../kit/ui/cells.tsx'
import { useDeveloperNoteBody } from './notes-query.ts'

type NoteCardProps = { chatId: ChatId; note: DeveloperNote; sessionId: SessionId }

export function NoteCard({ chatId, note, sessionId }: NoteCardProps) {
  const body = useDeveloperNoteBody(chatId, note.id, sessionId)
  // Undefined while the body loads and when there is neither text nor detail. The card then has
  // only its heading, with no copy button.
  const words = body?.text ?? body?.detail
  // The notice about an unsent note requires `wasSent` to be exactly false, so it doesn't flash
  // while the body is undefined.
  return (
    <>
      <div className="flex min-h-7 shrink-0 items-center gap-3" data-dn="card-top">
        <CardHead>{note.label}</CardHead>
        {words && <CopyLabelButton label="Copy" onCopy={() => navigator.clipboard.writeText(words)} variant="ghost" />}
      </div>
      {body?.wasSent === false && (
        <p className="shrink-0 pb-1 text-xs text-warning-ink" data-dn="card-unsent">
          This wasn’t sent to the model.
        </p>
      )}
      {words && (
        <pre
          className="min-h-0 overflow-y-auto overscroll-contain font-mono text-xs wrap-anywhere whitespace-pre-wrap text-soft-foreground select-text"
          data-dn="card-words"
        >
          {words}
        </pre>
      )}
    </>
  )
}

const CardHead = ({ children }: { children: string }) => (
  <h3 className="min-w-0 flex-1 truncate text-sm font-medium" data-dn="card-head">
    {children}
  </h3>
)

type NoteListProps = { notes: readonly DeveloperNote[]; onOpen: (note: DeveloperNote) => void }

/**
 * Groups keep the order in which their rows first occur, and notes of one row are joined even if
 * others lie between them. Each group has at least one note, so `first` exists and gives the
 * heading.
 */
export const NoteList = ({ notes, onOpen }: NoteListProps) => (
  <>
    <div className="flex min-h-7 shrink-0 items-center" data-dn="card-top">
      <CardHead>{`${notes.length} notes`}</CardHead>
    </div>
    <div className="min-h-0 overflow-y-auto overscroll-contain">
      {Array.from(
        Map.groupBy(notes, ({ row }) => row),
        ([row, [first, ...others]]) => (
          <section className="pb-1" data-dn="list-group" key={row}>
            <h4 className="truncate text-xs text-muted-foreground">{first.rowLabel}</h4>
            {[first, ...others].map((note) => (
              <button
                className="-mx-1.5 block w-[calc(100%+0.75rem)] truncate rounded-md px-1.5 py-1 text-left text-sm hover:bg-accent"
                data-dn="list-note"
                key={note.id}
                onClick={() => onOpen(note)}
                type="button"
              >
                {note.label}
              </button>
            ))}
          </section>
        ),
      )}
    </div>
  </>
)
