/*
 * Puts together the storage page and defines two of its parts, the downloaded LibreOffice and the
 * chat folders that can't be read. Both follow the same path: a query fills the rows, a button
 * opens a dialog, and the dialog's `onDelete` calls the main process and then invalidates the
 * query. A part with nothing to list renders nothing, so the page may be as short as its first
 * entry.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { useState } from 'react'
import { useDeveloperMode } from '../../../common/base/use-developer-mode.ts'
import { LeftBehind } from './left-behind.tsx'
import { StorageWorkspaces } from './storage-workspaces.tsx'
import { TesselwickFolder } from './tesselwick-folder.tsx'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { DeleteWithProgressDialog } from '../../../common/base/delete-with-progress.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { SettingRow, SettingsRows, SettingsSection } from '../../../common/settings/settings-section.tsx'
import { RevealPath } from './reveal-path.tsx'
import { useDeferredModalState } from '../../../kit/hooks/use-deferred-modal-state.ts'
import { useGrowingList } from '../growing-list.tsx'
import { osConventions } from '../../../../shared/os-conventions.ts'

/** Where the person's chats and files are stored. */
export function StorageSection() {
  // The list of workspaces is shown in developer mode only. Without it, `StorageWorkspaces` isn't
  // mounted and its queries don't start from here.
  const isDeveloperMode = useDeveloperMode()
  return (
    <>
      <TesselwickFolder />
      <LeftBehind />
      {isDeveloperMode && <StorageWorkspaces />}
      <OfficeDownload />
      <UnrecognizedFolders />
    </>
  )
}

/** The copy of LibreOffice that was downloaded for agents. Renders nothing without one. */
function OfficeDownload() {
  const client = useQueryClient()
  const office = useQuery(rpcClient.office.storage.queryOptions()).data
  const [isAsked, setAsked] = useState(false)
  // Covers loading as well as "not downloaded". Once a deletion has been refetched, this also
  // takes away the dialog, which is rendered below.
  if (!office) return null
  // Passed to the dialog as `onDelete`. A failed removal is caught and reported in a toast, so for
  // the dialog the work still ends normally.
  async function remove() {
    try {
      await rpcClient.office.remove.call()
    } catch (cause) {
      toast.error('Couldn’t delete LibreOffice', { cause, description: reasonOf(cause) || undefined })
    }
    // Runs after a failure too, so the row shows what is really left.
    await client.invalidateQueries({ queryKey: rpcClient.office.key() })
  }
  return (
    <SettingsRows>
      <SettingRow help={<RevealPath hideIcon path={office.path} />} title={`LibreOffice ${office.version}`}>
        <span className="shrink-0 text-xs text-muted-foreground tabular-nums">{formatBytes(office.bytes)}</span>
        <Button onClick={() => setAsked(true)} size="sm" type="button" variant="outline">
          Delete…
        </Button>
      </SettingRow>
      <DeleteWithProgressDialog
        description="Agents use it for office documents. It is downloaded again when one needs it."
        onDelete={remove}
        onOpenChange={setAsked}
        open={isAsked}
        title="Delete the downloaded LibreOffice?"
      />
    </SettingsRows>
  )
}

/** Folders among the chats that the chat list ignores. Renders nothing if there are none. */
function UnrecognizedFolders() {
  const client = useQueryClient()
  // The same empty list stands for "loading" and "none", so no heading appears before there is
  // something to show.
  const folders = useQuery(rpcClient.workspace.chats.unreadable.list.queryOptions()).data ?? []
  const { end, shown } = useGrowingList(folders.length)
  // The name of the folder in question, and at the same time the dialog's open state: undefined
  // means closed. One dialog is enough for all rows.
  const [asked, setAsked] = useState<string>()
  // The title uses `named`, because `asked` becomes undefined as soon as the dialog begins to
  // close, and the title would then read “undefined” while it fades. `onExitComplete` has to reach
  // the dialog so that the hook learns when it is gone.
  const { content: named, onExitComplete } = useDeferredModalState(asked)
  // The dialog sits below this line, so it goes away together with the last folder.
  if (!folders.length) return null
  return (
    <SettingsSection title="Chats that can’t be read">
      <SettingsRows>
        {folders.slice(0, shown).map(({ name, reason }) => (
          <SettingRow help={reason} key={name} title={name}>
            <Button onClick={() => setAsked(name)} size="sm" type="button" variant="outline">
              Delete…
            </Button>
          </SettingRow>
        ))}
        {end}
      </SettingsRows>
      <DeleteWithProgressDialog
        description={`It goes to the ${osConventions().trash}, along with its own files.`}
        onDelete={async () => {
          // The check is for the type, as `asked` may be undefined. If the call fails, the error
          // goes on to the dialog and the line below is skipped.
          if (asked !== undefined) await rpcClient.workspace.chats.unreadable.trash.call({ name: asked })
          await client.invalidateQueries({ queryKey: rpcClient.workspace.chats.unreadable.key() })
        }}
        onExitComplete={onExitComplete}
        onOpenChange={(isOpen) => !isOpen && setAsked(undefined)}
        open={asked !== undefined}
        title={`Delete “${named}”?`}
      />
    </SettingsSection>
  )
}
