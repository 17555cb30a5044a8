/*
 * Lists chat folders that can't be read, each with its reason, and moves one to the trash after a
 * question. The name in `asked` both opens the shared dialog and says which folder goes. When the
 * call is done, the list is asked for again, and the whole section goes once it is empty.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useDeferredModalState } from '../../../hooks/use-deferred-modal-state.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { DeleteWithProgressDialog } from '../../delete-with-progress.tsx'
import { Button } from '../../ui/button.tsx'
import { useGrowingList } from '../growing-list.tsx'
import { SettingRow, SettingsRows, SettingsSection } from '../settings-section.tsx'

/** Folders among the chats that the chat list leaves out. Nothing stands here while there are none. */
export function UnrecognizedFolders() {
  const client = useQueryClient()
  const folders = useQuery(rpcClient.workspace.chats.unreadable.list.queryOptions()).data ?? []
  const { end, shown } = useGrowingList(folders.length)
  const [asked, setAsked] = useState<string>()
  // Closing clears `asked` at once, so the title reads `named` instead, and the dialog reports
  // through `onExitComplete` when it has finished leaving.
  const { content: named, onExitComplete } = useDeferredModalState(asked)
  // An unanswered query counts as an empty list, so no heading shows while it loads.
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
        description="It goes to the trash, with the files that it kept for itself."
        onDelete={async () => {
          // Compared with undefined, as `open` is, so the dialog and the call agree on whether a
          // folder is named.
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
