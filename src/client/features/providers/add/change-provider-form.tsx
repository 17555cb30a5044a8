import { getProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import type { ShownProviderConfig } from '../../../../../main/providers/procedures.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import { EMPTY_FORM } from './add-provider-reducer.ts'
import { ConnectionFields } from './connection-fields.tsx'
import { ProviderLinks } from './labeled-field.tsx'
import { connectionChangeOf } from './save-provider.ts'
import { useConnectionForm } from './use-connection-form.ts'

type ChangeProviderFormProps = {
  config: ShownProviderConfig
  onCancel: () => void
  /** Asks the provider again, because what was known of the connection is outdated. */
  onAsk: () => void
  /** The change is saved. `isChecked` is true if the provider has accepted it. */
  onSaved: (isChecked: boolean) => void
}

/** Changes a connection's key, name or address. The current key is never shown, and an empty field keeps it. */
export function ChangeProviderForm({ config, onAsk, onCancel, onSaved }: ChangeProviderFormProps) {
  const { api, name, requiresAPIKey, url } = getProviderMetadata(config.type)
  const start = {
    ...EMPTY_FORM,
    selectedProviderType: config.type,
    baseURL: config.baseURL ?? api.defaultBaseURL,
    displayName: config.displayName ?? name,
  }
  const { fieldsProps, formProps, isSaving, save, state } = useConnectionForm(start, !requiresAPIKey)

  const change = async (skipValidation: boolean) => {
    const { change: changed, shownURL } = connectionChangeOf(config, state)
    const isChange = Object.keys(changed).length > 0
    onAsk()
    const isSaved = await save({ shownURL, skipValidation }, async () => {
      if (isChange) await rpcClient.providerConfig.update.call({ id: config.id, change: changed, skipValidation })
      // Saving without any change means that the person wants to know whether the connection works.
      else if (!skipValidation) await rpcClient.providerConfig.verify.call({ id: config.id })
    })
    if (isSaved) onSaved(!skipValidation && (!isChange || 'apiKey' in changed || 'baseURL' in changed))
  }

  return (
    <form {...formProps(() => void change(false))} className="grid gap-4 text-left">
      <ConnectionFields {...fieldsProps} keyHint="Paste a new key, or keep the saved one" type={config.type} />
      {api.keyURL && <ProviderLinks keyURL={api.keyURL} name={name} url={url} />}
      <div className="flex flex-wrap justify-end gap-2">
        <Button disabled={isSaving} onClick={onCancel} size="sm" type="button" variant="outline">
          Cancel
        </Button>
        {state.allowBypass && (
          <Button disabled={isSaving} onClick={() => void change(true)} size="sm" type="button" variant="outline">
            Save anyway
          </Button>
        )}
        <Button disabled={isSaving} size="sm" type="submit" variant="brand">
          {isSaving && <Spinner className="size-3.5" delay={0} />}
          Save
        </Button>
      </div>
    </form>
  )
}
