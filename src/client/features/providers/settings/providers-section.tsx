/*
 * Lays out the provider settings as two lists, plan accounts above and connections with a key or
 * server below, with a button that opens the dialog for adding one. It joins three sources by
 * connection id: the configurations, the model catalog's errors and the on/off switch. `openRow`
 * holds the anchor of the one open row, so opening a row closes the one before it. The rows report
 * back through callbacks, and this component changes the shared state.
 */
import { PLAN_ACCOUNTS } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { Plus } from 'lucide-react'
import { useRef, useState } from 'react'
import { AddProviderDialog } from '../add/add-provider-dialog.tsx'
import { useModelCatalog, useProviderConfigs } from '../add/connections.ts'
import { settingAnchor } from '../../../common/settings/setting-anchor.ts'
import { SettingsSection } from '../../../common/settings/settings-section.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { ChatGPTAccounts } from './accounts/chatgpt-accounts.tsx'
import { ClaudeAccount } from './accounts/claude-account.tsx'
import { GrokAccounts } from './accounts/grok-accounts.tsx'
import { ProviderRow } from './provider-row.tsx'
import { useProviderSwitch } from './use-provider-switch.ts'

/**
 * Needs an entry for each provider in `PLAN_ACCOUNTS`, because the list below looks its component
 * up here.
 */
const ACCOUNTS = { chatgpt: ChatGPTAccounts, claude: ClaudeAccount, grok: GrokAccounts }
const LIST = 'w-full divide-y divide-border rounded-xl bg-card shadow-sm'

/**
 * Where the person's models come from: accounts that they sign in to, and connections with a key or a server. Each can be changed, tested
 * and removed. `mark` is the row to open.
 */
export function ProvidersSection({ mark }: { mark?: string }) {
  const providers = useProviderConfigs()
  const catalog = useModelCatalog()
  const providerSwitch = useProviderSwitch()
  const { isOff, setEnabled } = providerSwitch
  // `mark` sets only the row that is open at first. After that, the rows' own buttons and "Add a
  // provider" decide.
  const [openRow, setOpenRow] = useState(mark)
  const [isAdding, setAdding] = useState(false)
  // Gets the focus after a removal, because the removed row's buttons are gone.
  const add = useRef<HTMLButtonElement>(null)
  return (
    <>
      <div className="has-[ul:empty]:hidden">
        <SettingsSection title="Plans you pay for">
          <ul className={LIST}>
            {PLAN_ACCOUNTS.map((provider) => {
              // A component that renders no element leaves the list empty. If none renders one,
              // `has-[ul:empty]:hidden` hides the section's title too.
              const Accounts = ACCOUNTS[provider]
              return <Accounts key={provider} {...providerSwitch} />
            })}
          </ul>
        </SettingsSection>
      </div>
      <SettingsSection title="Keys and servers">
        <div className="grid justify-items-start gap-3">
          {providers?.length ? (
            <ul className={LIST}>
              {providers.map((config) => {
                // The same form as the anchor that `ProviderRow` puts on its element, and as
                // `mark`. All three must stay alike for links to find and open the row.
                const anchor = `provider:${config.id}`
                // Undefined while the catalog isn't known, so the row then shows no problem. Of a
                // found error, `why` is preferred to the more general `message`.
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
              // Closes an open row's form first, so that it doesn't stay open behind the dialog.
              setOpenRow(undefined)
              setAdding(true)
            }}
            ref={add}
          />
        </div>
      </SettingsSection>
      <AddProviderDialog onOpenChange={setAdding} onSuccess={() => setAdding(false)} open={isAdding} providers={providers} />
    </>
  )
}

/**
 * Passes `ref` on to the button, so that the section can move the focus here.
 */
const AddProviderButton = ({ onClick, ref }: { onClick: () => void; ref: React.Ref<HTMLButtonElement> }) => (
  <Button onClick={onClick} ref={ref} size="sm" type="button" variant="outline" {...settingAnchor('add-provider')}>
    <Plus size={16} />
    Add a provider
  </Button>
)
