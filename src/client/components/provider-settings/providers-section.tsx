/*
 * Lists the connected providers and lets the person open, switch, remove and add them. The
 * configurations give the rows, and the model catalog adds what went wrong with each, matched by
 * the connection's id. Which row is open is held here rather than in the rows, so at most one is
 * open at a time, and starting to add a provider closes it.
 */
import { Plus } from 'lucide-react'
import { useRef, useState } from 'react'
import { AddProviderDialog } from '../add-provider/add-provider-dialog.tsx'
import { useModelCatalog, useProviderConfigs } from '../add-provider/connections.ts'
import { Button } from '../ui/button.tsx'
import { ProviderRow } from './provider-row.tsx'
import { useProviderSwitch } from './use-provider-switch.ts'

/** Where the person's models come from: each connection with its state, to be changed, tested and removed. `mark` is the row to open. */
export function ProvidersSection({ mark }: { mark?: string }) {
  const providers = useProviderConfigs()
  const catalog = useModelCatalog()
  const { isOff, setEnabled } = useProviderSwitch()
  // `mark` only sets the row that is open at first. If it changes while the section stays mounted,
  // the marked row changes but the open one doesn't.
  const [openRow, setOpenRow] = useState(mark)
  const [isAdding, setAdding] = useState(false)
  // Takes the focus after a removal, because the controls of the removed row are gone and the
  // keyboard would lose its place.
  const add = useRef<HTMLButtonElement>(null)
  return (
    <div className="grid justify-items-start gap-3">
      {providers?.length ? (
        <ul className="w-full divide-y divide-border rounded-xl inset-ring inset-ring-border">
          {providers.map((config) => {
            // Must have the same form as `mark`, since both are compared as whole strings: a
            // connection with the id `abc` is opened by `provider:abc`, not by `abc`.
            const anchor = `provider:${config.id}`
            // Until the catalog has loaded there is no error to find, so the row shows no problem.
            // Where there is one, `why` is preferred to the raw `message`.
            const failed = catalog?.errors.find((error) => error.config.id === config.id)
            return (
              <ProviderRow
                config={config}
                isMarked={mark === anchor}
                isOff={isOff(config.id)}
                isOpen={openRow === anchor}
                key={config.id}
                onOpenChange={(isOpen) => setOpenRow(isOpen ? anchor : undefined)}
                onRemoved={() => add.current?.focus()}
                onSetEnabled={(enabled) => setEnabled(config.id, enabled)}
                problem={failed?.why ?? failed?.message}
              />
            )
          })}
        </ul>
      ) : (
        <p className="text-muted-foreground">{providers ? 'No provider is connected yet.' : 'Loading…'}</p>
      )}
      <AddProviderButton
        onClick={() => {
          setOpenRow(undefined)
          setAdding(true)
        }}
        ref={add}
      />
      <AddProviderDialog onOpenChange={setAdding} onSuccess={() => setAdding(false)} open={isAdding} providers={providers} />
    </div>
  )
}

/**
 * `ref` comes in as an ordinary prop and must reach the real button, or the section can't focus it
 * after a removal.
 */
const AddProviderButton = ({ onClick, ref }: { onClick: () => void; ref: React.Ref<HTMLButtonElement> }) => (
  <Button onClick={onClick} ref={ref} size="sm" type="button" variant="outline">
    <Plus size={16} />
    Add a provider
  </Button>
)
