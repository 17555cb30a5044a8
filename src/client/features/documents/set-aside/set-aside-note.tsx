/*
 * Shows a bar about one set-aside copy of the open file at a time, as chosen by useSetAside.
 * Adding the text, once it succeeds, and dismissing the bar both settle that copy, after which the
 * next unsettled one can appear. Opening the copy settles nothing, so the bar stays. The button
 * for adding needs both known missing words and a prose file.
 */
import { useMutation } from '@tanstack/react-query'
import { X } from 'lucide-react'
import { nameOf } from '../../../../shared/host-path.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { textFiles } from '../../../common/files/live/text-files.ts'
import { useWindow } from '../../../common/tabs/context.ts'
import { writeBeside } from '../../../kit/keyboard-focus/lead-letters.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { addLacking, isProse } from './add-lacking.ts'
import { useSetAside } from './use-set-aside.ts'

/** Names what a sync service has set aside of an open file, and offers to add it. Callers must key it by the file. */
export function SetAsideNote({ changed, hostPath }: { changed: unknown; hostPath: string }) {
  const { copy, settle } = useSetAside(hostPath, { changed })
  const { openPath } = useWindow()
  const add = useMutation({
    // The copy is read at the click, not when the bar appears, so its current text is what gets
    // added. A failed read or write rejects the mutation: the copy stays unsettled and the person
    // can try again.
    mutationFn: async (from: string) => addLacking(hostPath, (await textFiles.read(from)).content),
    onSuccess: settle,
    onError: (cause) => toast.error('Couldn’t add the missing text', { cause, description: reasonOf(cause) || undefined }),
  })
  // Has to come after the hooks above, which must run on every render whether or not there is a
  // copy.
  if (!copy) return null
  const name = nameOf(copy.path)
  return (
    <div className="flex items-center gap-2 border-b border-border bg-brand-soft py-1 pr-2 pl-4 text-xs" role="status">
      <span className="min-w-0 grow truncate" title={name}>
        {copy.words === undefined
          ? `Your sync service kept another version of this file as “${name}”.`
          : `“${copy.words}” isn’t in this file. Your sync service kept it in “${name}”.`}
      </span>
      {copy.words !== undefined && isProse(hostPath) && (
        <Button
          disabled={add.isPending}
          onClick={({ currentTarget }) => {
            writeBeside(currentTarget)
            add.mutate(copy.path)
          }}
          size="xs"
          variant="outline"
        >
          Add what’s missing
        </Button>
      )}
      <Button onClick={() => openPath(copy.path, { newTab: true })} size="xs" variant="outline">
        Open the copy
      </Button>
      <Button aria-label="Dismiss" onClick={settle} size="icon-sm" variant="ghost">
        <X size={14} />
      </Button>
    </div>
  )
}
