/*
 * Shows a note above a file that lies in one of the `onlyHere` folders, with a button that moves
 * it into the Files folder. The move flushes the open file first, then reads its text for names of
 * things beside it and takes along those that exist. Toasts report the outcome, with undo if there
 * is a journal entry.
 */
import { useMutation } from '@tanstack/react-query'
import { folderOf, joinHostPath, nameOf, relativeHostPath } from '../../../../shared/host-path.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { useComputerPlaces } from '../../../common/files/folders/computer-places.ts'
import { flushOpenFile } from '../../../common/files/live/open-editors.ts'
import { textFiles } from '../../../common/files/live/text-files.ts'
import { writeBeside } from '../../../kit/keyboard-focus/lead-letters.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { fileActionFailed } from '../actions/failures.ts'
import { toastWithUndo } from '../actions/undo-toast.ts'
import { placedMessage } from '../page/placing/placed-message.ts'
import { namesBeside } from './names-beside.ts'

/** Says above a file in a chat's own folder that another computer won't have it, and offers to move it to where it would. */
export function OnlyHereNote({ hostPath }: { hostPath: string }) {
  const { onlyHere = [] } = useComputerPlaces() ?? {}
  const keep = useMutation({ mutationFn: keepInFiles, onError: (error) => fileActionFailed(`Couldn’t move “${nameOf(hostPath)}”`, error) })
  // Until the places are known, `onlyHere` is empty, so `every` is true and no note appears.
  if (onlyHere.every((folder) => relativeHostPath(folder, hostPath) === undefined)) return null
  return (
    <div className="flex items-center justify-between gap-2 border-b border-border py-1 pr-2 pl-4 text-xs text-muted-foreground">
      Only on this computer
      <Button
        disabled={keep.isPending}
        onClick={({ currentTarget }) => {
          writeBeside(currentTarget)
          keep.mutate(hostPath)
        }}
        size="xs"
        variant="outline"
      >
        Keep in Files
      </Button>
    </div>
  )
}

/** Takes along what the file shows of its own folder. If a name is taken, they get a folder of their own, so that they still fit together. */
async function keepInFiles(hostPath: string): Promise<void> {
  // Has to come before the text is read for names and before the move changes the path.
  await flushOpenFile(hostPath)
  const { path: files } = await rpcClient.workspace.computer.filesFolder.call()
  const beside = await thingsBeside(hostPath)
  const paths = [hostPath, ...beside]
  const clashes = await rpcClient.files.clashes.call({ folder: files, op: 'move', paths })
  // Drops only the last extension: "plan.v2.md" gives "plan.v2". The dot needs a character before
  // it, so ".env" stays whole.
  const name = nameOf(hostPath).replace(/(?<=.)\.[^.]*$/, '')
  // A file that moves alone goes straight into Files even on a clash, which "keep-both" then
  // settles.
  const folder = beside.length && clashes.length ? (await rpcClient.files.newFolder.call({ folder: files, name })).path : files
  const moved = await rpcClient.files.moveInto.call({ folder, paths, resolutions: { [hostPath]: 'keep-both' } })
  const { failure, journalId, placed } = moved
  const undo = () =>
    void rpcClient.files.undo.call({ journalId: journalId ?? undefined }).catch((error) => fileActionFailed('Couldn’t undo that', error))
  const message = placedMessage(nameOf(folder), placed, 0)
  if (message) toastWithUndo(message, journalId === null ? null : { journalIds: [journalId], undo })
  // Separate from the message above, since a result can carry both placed files and a failure.
  if (failure !== null) toast.error(`Couldn’t move “${nameOf(hostPath)}”`, { description: failure })
}

async function thingsBeside(hostPath: string): Promise<string[]> {
  // Other kinds of file move alone, and their content isn't read.
  if (!/\.(?:html?|md|markdown)$/i.test(hostPath)) return []
  const { content } = await textFiles.read(hostPath)
  const paths = namesBeside(content).map((name) => joinHostPath(folderOf(hostPath), name))
  const { missing } = await rpcClient.files.missing.call({ paths })
  // A note may link to itself, but `keepInFiles` already lists it first in `paths`.
  return paths.filter((each) => each !== hostPath && !missing.includes(each))
}
