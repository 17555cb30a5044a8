import { useMutation } from '@tanstack/react-query'
import { X } from 'lucide-react'
import { nameOf } from '../../../../shared/host-path.ts'
import { withLackingLines } from '../../../../shared/text-merge/add-lacking-lines.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { getFileType } from '../../../common/file-visuals/file-kinds.ts'
import { flushOpenFile, takeInFileWrites } from '../../../common/files/live/open-editors.ts'
import { textFiles } from '../../../common/files/live/text-files.ts'
import { useWindow } from '../../../common/tabs/context.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { useSetAside } from './use-set-aside.ts'

/** Names what a sync service has set aside of an open file, and offers to add it. Callers must key it by the file. */
export function SetAsideNote({ changed, hostPath }: { changed: unknown; hostPath: string }) {
  const { copy, settle } = useSetAside(hostPath, { changed })
  const { openPath } = useWindow()
  const add = useMutation({
    mutationFn: (from: string) => addLacking(hostPath, from),
    onSuccess: settle,
    onError: (cause) => toast.error('Couldn’t add the missing text', { cause, description: reasonOf(cause) || undefined }),
  })
  if (!copy) return null
  const name = nameOf(copy.path)
  // In other formats, a line can't stand anywhere.
  const isProse = copy.words !== undefined && ['markdown', 'text'].includes(getFileType({ filename: nameOf(hostPath) }))
  return (
    <div className="flex items-center gap-2 border-b border-border bg-brand-soft py-1 pr-2 pl-4 text-xs" role="status">
      <span className="min-w-0 grow truncate" title={name}>
        {copy.words === undefined
          ? `Your sync service kept another version of this file as “${name}”.`
          : `“${copy.words}” isn’t in this file. Your sync service kept it in “${name}”.`}
      </span>
      {isProse && (
        <Button disabled={add.isPending} onClick={() => add.mutate(copy.path)} size="xs" variant="outline">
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

/** Adds the lines that only a copy of a text has. The copy stays. */
async function addLacking(hostPath: string, copy: string): Promise<void> {
  await flushOpenFile(hostPath)
  const [now, other] = await Promise.all([textFiles.read(hostPath), textFiles.read(copy)])
  const content = withLackingLines(now.content, other.content)
  const written = await textFiles.write({ baseVersion: now.version, content, path: hostPath })
  // Somebody has just changed the file.
  if (!written.ok) return addLacking(hostPath, copy)
  await takeInFileWrites(hostPath)
}
