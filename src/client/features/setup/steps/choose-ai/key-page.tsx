import type { AIProviderConfig, AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { useState } from 'react'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { AddProviderForm } from '../../../providers/add/add-provider-form.tsx'
import { useProviderConfigs } from '../../../providers/add/connections.ts'
import { SetupFooter } from '../../frame/setup-footer.tsx'
import { SetupPage } from '../../setup-page.tsx'

type KeyPageProps = {
  /** The kind of a server on the person's computer; without it the person chooses any provider there. */
  server?: AIProviderConfig['type']
  onAdded: (id?: AIProviderConfigId) => void
  onBack: () => void
  onNoCredits: (id: AIProviderConfigId) => void
}

const NONE: never[] = []

export function KeyPage({ onAdded, onBack, onNoCredits, server }: KeyPageProps) {
  const providers = useProviderConfigs() ?? NONE
  const [buttons, setButtons] = useState<HTMLElement | null>(null)
  const added = async (id: AIProviderConfigId | undefined) => {
    if (id && (await hasNoCredits(id))) onNoCredits(id)
    else onAdded(id)
  }
  return (
    <SetupPage
      // In a low window, buttons below the fields would be out of sight.
      footer={<SetupFooter end={<div className="flex gap-2" ref={setButtons} />} next="none" onBack={onBack} />}
      subtitle={
        server
          ? 'Start it first. Its models run on this computer.'
          : 'Use a key from an AI company, which bills you directly, or a server on this computer.'
      }
      title={server ? 'Use a server on this computer' : 'Add a provider'}
    >
      <div className="w-full max-w-104 self-center rounded-2xl bg-card p-5 text-sm shadow-sm" data-way-in>
        <AddProviderForm
          buttonsIn={buttons}
          onSuccess={(id) => void added(id)}
          providers={providers}
          showTitle={false}
          startType={server}
          submitLabel="Continue"
        />
      </div>
    </SetupPage>
  )
}

/** Only OpenRouter accounts need prepaid credits. If the balance can't be read, the key is accepted. */
async function hasNoCredits(id: AIProviderConfigId): Promise<boolean> {
  try {
    const configs = await rpcClient.providerConfig.list.call({})
    if (configs.find((config) => config.id === id)?.type !== 'openrouter') return false
    return (await rpcClient.providerConfig.credits.call({ id })).remaining <= 0
  } catch {
    return false
  }
}
