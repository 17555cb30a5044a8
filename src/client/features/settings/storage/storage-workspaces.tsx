/*
 * Lists the workspaces with their sizes, and lets the person switch to, add, create or delete one.
 * The parent holds the queries, the switch and the dialog for a new workspace, while each row
 * handles adding and deleting on its own. Changes go to the main process first and then invalidate
 * the workspace queries, so the rows follow from fresh data and aren't edited in place. Switching
 * uses a workspace's id, but adding and deleting use its path.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { Plus } from 'lucide-react'
import { useState } from 'react'
import type { WorkspaceListing } from '../../../../../main/app/workspaces/registry/listing.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { DeleteWithProgressDialog } from '../../../common/base/delete-with-progress.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../../kit/ui/dropdown-menu.tsx'
import { MoreMenu } from '../../../kit/ui/more-menu.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { SettingRow, SettingsRows, SettingsSection } from '../../../common/settings/settings-section.tsx'
import { useShowFolder } from '../use-show-folder.ts'
import { NewWorkspaceDialog } from './new-workspace-dialog.tsx'
import { RevealPath } from './reveal-path.tsx'
import { useSwitchWorkspace } from './use-switch-workspace.ts'
import { WorkspaceDot } from './workspace-colors.tsx'
import { osConventions } from '../../../../shared/os-conventions.ts'

/** All workspaces on this computer, with buttons to open, create and delete them. */
export function StorageWorkspaces() {
  const listed = useQuery(rpcClient.workspaces.list.queryOptions()).data
  // A query of its own, so the list doesn't wait for the sizes. Until they arrive, `bytes` is
  // undefined and the rows leave the size out.
  const sizes = useQuery(rpcClient.workspaces.sizes.queryOptions()).data
  const [isMaking, setMaking] = useState(false)
  // Shared by the rows, so one switch in progress disables each "Switch" button and a second can't
  // be started from another row.
  const switching = useSwitchWorkspace()
  if (!listed) return null
  return (
    <SettingsSection developerOnly title="Workspaces">
      <SettingsRows>
        {listed.map((workspace) => (
          <WorkspaceRow
            bytes={sizes?.find(({ id }) => id === workspace.id)?.bytes}
            isSwitching={switching.isPending}
            key={workspace.path}
            onSwitch={() => switching.mutate({ id: workspace.id, name: workspace.identity.name })}
            workspace={workspace}
          />
        ))}
      </SettingsRows>
      <Button className="justify-self-start" onClick={() => setMaking(true)} size="sm" type="button" variant="outline">
        <Plus size={16} />
        New workspace…
      </Button>
      <NewWorkspaceDialog isOpen={isMaking} onClose={() => setMaking(false)} />
    </SettingsSection>
  )
}

/**
 * `bytes` is missing while sizes load or if none has this workspace's id. A size of 0 is still
 * shown, since the row checks for undefined.
 */
type WorkspaceRowProps = { bytes?: number; isSwitching: boolean; onSwitch: () => void; workspace: WorkspaceListing }

function WorkspaceRow({ bytes, isSwitching, onSwitch, workspace }: WorkspaceRowProps) {
  const { identity, path } = workspace
  const client = useQueryClient()
  const { label, show } = useShowFolder()
  const [isDeleting, setDeleting] = useState(false)
  // The key covers the whole `workspaces` group, so the list and the sizes are both fetched again.
  const refresh = () => client.invalidateQueries({ queryKey: rpcClient.workspaces.key() })
  // If set, this text takes the place of the button. Otherwise a registered workspace gets
  // "Switch" and any other gets "Add", so one has to be added before it can be switched to.
  const why = whyNotSwitched(workspace)

  // Refreshes only after success, since a failed call leaves the row's "Add" button in place for
  // another try. After it, `isRegistered` from the new list turns the button into "Switch".
  const add = () =>
    rpcClient.workspaces.register
      .call({ path })
      .then(refresh)
      .catch((cause: unknown) => toast.error(`Couldn’t add “${identity.name}”`, { cause, description: reasonOf(cause) || undefined }))
  // Catches its own error, so the dialog's `onDelete` ends normally and the toast reports the
  // failure.
  async function remove() {
    try {
      await rpcClient.workspaces.remove.call({ path })
    } catch (cause) {
      toast.error(`Couldn’t delete “${identity.name}”`, { cause, description: reasonOf(cause) || undefined })
    }
    // Also after a failure: the list is read anew instead of assuming that nothing changed.
    await refresh()
  }
  return (
    <SettingRow help={<RevealPath hideIcon path={path} />} mark={<WorkspaceDot color={identity.color} />} title={identity.name}>
      {bytes !== undefined && workspace.isReachable && (
        <span className="shrink-0 text-xs text-muted-foreground tabular-nums">{formatBytes(bytes)}</span>
      )}
      {why ? (
        <span className="shrink-0 text-muted-foreground">{why}</span>
      ) : workspace.isRegistered ? (
        <Button disabled={isSwitching} onClick={onSwitch} size="sm" type="button" variant="outline">
          Switch
        </Button>
      ) : (
        <Button onClick={() => void add()} size="sm" type="button" variant="outline">
          Add
        </Button>
      )}
      <MoreMenu label={identity.name}>
        <DropdownMenuItem onSelect={() => show(path)}>{label}</DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={() => setDeleting(true)} variant="destructive">
          Delete…
        </DropdownMenuItem>
      </MoreMenu>
      <DeleteWithProgressDialog
        description={`Its chats and what it keeps on this computer go to the ${osConventions().trash}. Your own files in its folder stay.`}
        onDelete={remove}
        onOpenChange={setDeleting}
        open={isDeleting}
        title={`Delete “${identity.name}”?`}
      />
    </SettingRow>
  )
}

/**
 * Gives the reason why a workspace can't be switched to, or undefined if it can. The first match
 * wins: with `openElsewhereBy` set and `isReachable` false, the row says "Open in another
 * process", not "Folder not found".
 */
function whyNotSwitched({ isReachable, isResolved, openElsewhereBy }: WorkspaceListing): string | undefined {
  if (isResolved) return 'Open here'
  // Compares with null, so any other value counts as open elsewhere, even a falsy one such as 0.
  if (openElsewhereBy !== null) return 'Open in another process'
  return isReachable ? undefined : 'Folder not found'
}
