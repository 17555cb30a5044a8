/*
 * Renders one line with the title recorded in the part. The title is a button that opens the
 * source chat if there is a window to open it in and the recorded id is valid, and plain text
 * otherwise.
 */
import { GitBranch } from 'lucide-react'
import { useContext } from 'react'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { chatHref } from '../../../../../shared/screen-routes.ts'
import { WindowContext } from '../../../../common/tabs/context.ts'

/** Marks where the copied part of a branched chat ends and its own part begins. */
export function BranchedFromLine({ part: { data } }: { part: DataPart<'branchedFrom'> }) {
  const window = useContext(WindowContext)
  // `safeParse` doesn't throw on an id that fails the schema but leaves `data` undefined, so a bad
  // record costs only the link.
  const chat = ChatIdSchema.safeParse(data.chat).data
  return (
    <p className="flex items-center justify-center gap-1.5 py-1 text-xs text-muted-foreground select-none" data-slot="branched-from">
      <GitBranch absoluteStrokeWidth aria-hidden className="shrink-0" size={14} strokeWidth={1.5} />
      <span className="min-w-0 truncate">
        Branched from{' '}
        {window && chat ? (
          <button
            className="underline underline-offset-2 hover:text-foreground"
            onClick={() => window.openScreen(chatHref(chat))}
            type="button"
          >
            {data.title}
          </button>
        ) : (
          data.title
        )}
      </span>
    </p>
  )
}
