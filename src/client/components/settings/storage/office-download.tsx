/*
 * Shows the downloaded LibreOffice with its version, place and size, and deletes it after a
 * question. The button only opens the dialog, which runs `remove`; the refreshed query then
 * decides whether the row still stands.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { useState } from 'react'
import { rpcClient } from '../../../rpc/client.ts'
import { reasonOf } from '../../../rpc/reason-of.ts'
import { DeleteWithProgressDialog } from '../../delete-with-progress.tsx'
import { Button } from '../../ui/button.tsx'
import { toast } from '../../ui/toast/index.ts'
import { SettingRow, SettingsRows } from '../settings-section.tsx'
import { RevealPath } from './reveal-path.tsx'

/** The LibreOffice that was downloaded for agents. Nothing stands here without one. */
export function OfficeDownload() {
  const client = useQueryClient()
  const office = useQuery(rpcClient.office.storage.queryOptions()).data
  const [isAsked, setAsked] = useState(false)
  // Covers loading as well as no download. It comes after the hooks, which React needs in the same
  // order on every render.
  if (!office) return null
  async function remove() {
    try {
      await rpcClient.office.remove.call()
    } catch (cause) {
      // The error stops here, so the promise that the dialog gets isn't rejected by a failed
      // delete; the toast tells of it. An empty reason becomes undefined, so no blank description
      // is passed.
      toast.error('Couldn’t delete LibreOffice', { cause, description: reasonOf(cause) || undefined })
    }
    // Runs after a failure too, so the row shows what is really there. The key is that of all
    // `office` queries, the storage one included.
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
