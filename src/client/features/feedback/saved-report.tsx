import { useMutation, useQuery } from '@tanstack/react-query'
import { nameOf } from '../../../shared/host-path.ts'
import { osConventions } from '../../../shared/os-conventions.ts'
import { openExternalLink } from '../../common/files/open/open-outside.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { reasonOf } from '../../common/base/rpc/reason-of.ts'
import { showInFileManager } from '../../common/files/trail/show-in-folder.ts'
import { Button } from '../../kit/ui/button.tsx'
import { DialogClose, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../kit/ui/dialog.tsx'

/** Saves a report to a file that the person chooses. `path` is the path of that file. Does nothing if they cancel. */
export function useSaveReport() {
  const { data, error, isPending, mutate } = useMutation(rpcClient.problems.save.mutationOptions())
  return {
    save: mutate,
    isSaving: isPending,
    path: data?.path,
    problem: error && `Couldn’t save the report. ${reasonOf(error)}`.trim(),
  }
}

/** Shown in a report's dialog if there is nobody to send it to, or if it couldn't be saved. */
export const SavingNotes = ({ canSend, children, problem }: { canSend: boolean; children: string; problem: string | null }) => (
  <>
    {!canSend && <p className="text-pretty text-muted-foreground">{children}</p>}
    {problem && (
      <p className="text-destructive-ink" role="alert">
        {problem}
      </p>
    )}
  </>
)

/** What the person can do with a report that was saved as a file. */
export function SavedReport({ path }: { path: string }) {
  const { data: mail } = useQuery(rpcClient.problems.mailTarget.queryOptions({ staleTime: Infinity }))
  return (
    <>
      <DialogHeader className="text-left" role="status">
        <DialogTitle>Your report is saved</DialogTitle>
        <DialogDescription>Attach “{nameOf(path)}” to a message to whoever helps you with Tesselwick.</DialogDescription>
      </DialogHeader>
      <DialogFooter>
        <DialogClose asChild>
          <Button type="button" variant="outline">
            Close
          </Button>
        </DialogClose>
        <Button onClick={() => showInFileManager(path)} type="button" variant="outline">
          {osConventions().showInFileManager}
        </Button>
        {mail && (
          <Button onClick={() => openExternalLink('mailto:', { addReferral: false })} type="button" variant="brand">
            {mail.iconUrl && <img alt="" className="size-4" src={mail.iconUrl} />}
            Open {mail.name}
          </Button>
        )}
      </DialogFooter>
    </>
  )
}
