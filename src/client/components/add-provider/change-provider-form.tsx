/*
 * Edits a connection that exists already, sending only what differs from it. The reducer starts
 * from the saved name and address with an empty key, and changeOf compares the fields with the
 * connection on each save. A difference goes to update, while an untouched form asks the provider
 * to verify what is stored. Refusals return to the reducer, as in the form that adds a connection.
 */
import { getProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { useReducer, useRef, useState, type FormEvent } from 'react'
import type { ShownProviderConfig } from '../../../../main/providers/procedures.ts'
import { rpcClient } from '../../rpc/client.ts'
import { Button } from '../ui/button.tsx'
import { Spinner } from '../ui/spinner.tsx'
import { addProviderReducer, EMPTY_FORM, type AddProviderState } from './add-provider-reducer.ts'
import { ConnectionFields } from './connection-fields.tsx'
import { ProviderLinks } from './labeled-field.tsx'
import { changeOf, isOfAdvanced, refusalOf } from './save-provider.ts'

type ChangeProviderFormProps = {
  config: ShownProviderConfig
  onCancel: () => void
  /** The change is kept; `isChecked` when the provider has answered to it. */
  onSaved: (isChecked: boolean) => void
}

/** Gives a connection another key, name or address. The key that it has is never shown: an empty field keeps it. */
export function ChangeProviderForm({ config, onCancel, onSaved }: ChangeProviderFormProps) {
  const { api, name, requiresAPIKey, url } = getProviderMetadata(config.type)
  // The initializer runs once, on mount, so a later config does not overwrite what is being typed.
  // Missing values are filled with the kind's defaults.
  const [state, dispatch] = useReducer(addProviderReducer, undefined, (): AddProviderState => ({
    ...EMPTY_FORM,
    selectedProviderType: config.type,
    baseURL: config.baseURL ?? api.defaultBaseURL,
    displayName: config.displayName ?? name,
  }))
  const [isAdvanced, setAdvanced] = useState(!requiresAPIKey)
  const [isSaving, setSaving] = useState(false)
  const form = useRef<HTMLFormElement>(null)

  const save = async (skipValidation: boolean) => {
    if (isSaving) return
    // An empty key is left out, which keeps the saved one. A connection without a name of its own
    // shows the provider's name, and changeOf compares with that same name, so leaving it alone is
    // no change.
    const { change, shownURL } = changeOf(config, state)
    if (shownURL !== state.baseURL) dispatch({ type: 'SET_BASE_URL', value: shownURL })
    const isChange = Object.keys(change).length > 0
    setSaving(true)
    try {
      // With nothing changed and the check skipped, neither call is made and the form goes
      // straight on to onSaved.
      if (isChange) await rpcClient.providerConfig.update.call({ id: config.id, change, skipValidation })
      // Who saves what stands there wants to know whether it works.
      else if (!skipValidation) await rpcClient.providerConfig.verify.call({ id: config.id })
    } catch (error) {
      const refusal = refusalOf(error)
      dispatch(refusal)
      // Opens the section only if the refusal names the address or the display name, so that the
      // field in question is in view.
      if (isOfAdvanced(refusal)) setAdvanced(true)
      setSaving(false)
      return
    }
    // Tells whether the provider was asked. A new name alone gives false, a new key or address
    // gives true, and so does an untouched form, which was verified; "Save anyway" gives false in
    // each case. A form that was closed meanwhile reports nothing.
    if (form.current) onSaved(!skipValidation && (!isChange || 'apiKey' in change || 'baseURL' in change))
  }
  const submit = (event: FormEvent) => {
    event.preventDefault()
    event.stopPropagation()
    void save(false)
  }
  return (
    <form autoComplete="off" className="grid gap-4 text-left" onSubmit={submit} ref={form}>
      <ConnectionFields
        dispatch={dispatch}
        isAdvanced={isAdvanced}
        isSaving={isSaving}
        keyHint="Paste a new key, or keep the saved one"
        onAdvancedChange={setAdvanced}
        state={state}
        type={config.type}
      />
      {api.keyURL && <ProviderLinks keyURL={api.keyURL} name={name} url={url} />}
      <div className="flex flex-wrap justify-end gap-2">
        <Button disabled={isSaving} onClick={onCancel} size="sm" type="button" variant="outline">
          Cancel
        </Button>
        {state.allowBypass && (
          <Button disabled={isSaving} onClick={() => void save(true)} size="sm" type="button" variant="outline">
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
