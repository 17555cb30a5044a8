/*
 * Lets a person pick a kind of provider, fill in what that kind needs, and save the result as a
 * new connection. Picking a kind loads its starting name and address into the reducer, and the
 * fields then write there. Saving builds the connection from that state and sends it to the main
 * process. A refusal comes back into the same reducer, which decides where the message stands and
 * whether "Save anyway" is offered. The key's text also lives in its uncontrolled input, so the
 * two have to be cleared together.
 */
import { getProviderMetadata, type ProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { AIProviderTypeSchema, type AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { ChevronRight } from 'lucide-react'
import { useEffect, useId, useReducer, useRef, useState, type FormEvent } from 'react'
import { rpcClient } from '../../rpc/client.ts'
import { AIProviderIcon } from '../provider-marks/ai-provider-icon.tsx'
import { Button } from '../ui/button.tsx'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../ui/collapsible.tsx'
import { Input } from '../ui/input.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../ui/select.tsx'
import { Spinner } from '../ui/spinner.tsx'
import { addProviderReducer, EMPTY_FORM } from './add-provider-reducer.ts'
import { LabeledField, ProviderLinks } from './labeled-field.tsx'
import { ADDABLE_PROVIDERS, connectionOf, refusalOf, startOf } from './save-provider.ts'

type AddProviderFormProps = {
  onSuccess: () => void
  /** The connections that exist already. */
  providers: readonly { type: AIProviderType }[]
  showTitle?: boolean
  submitLabel?: string
}

/**
 * Connects a model provider by its key, or a server on the person's computer. The key stays in its field and in this form's state
 * until the main process has it: no query cache and no attribute of the page ever holds it.
 */
export function AddProviderForm({ onSuccess, providers, showTitle = true, submitLabel = 'Add provider' }: AddProviderFormProps) {
  const [state, dispatch] = useReducer(addProviderReducer, EMPTY_FORM)
  // Whether "Name and address" is open. The person can toggle it, and choosing a kind or a refused
  // save sets it too.
  const [isAdvanced, setAdvanced] = useState(false)
  /** Also once it is saved, until the caller has moved on. */
  const [isSaving, setSaving] = useState(false)
  // React sets this back to null when the form unmounts, which is how a save that ends late can
  // tell.
  const form = useRef<HTMLFormElement>(null)
  // The key's input has no React value, so emptying the state alone would leave the text standing
  // in it.
  const keyField = useRef<HTMLInputElement>(null)
  const nameField = useRef<HTMLInputElement>(null)
  const addressField = useRef<HTMLInputElement>(null)
  const errorId = useId()

  const { displayName, errorMessage, selectedProviderType: type } = state
  const metadata = type && getProviderMetadata(type)
  const takesKey = metadata?.requiresAPIKey ?? false
  // True only for a kind without an address of its own while the field is blank; spaces alone
  // count as blank. Before a kind is chosen the metadata is undefined, so this is false.
  const lacksAddress = metadata?.api.defaultBaseURL === '' && !state.baseURL.trim()

  const choose = (chosen: string) => {
    // The select hands over a plain string; parse throws on one that is not a known provider type.
    const providerType = AIProviderTypeSchema.parse(chosen)
    // The first connection of a kind starts with the provider's name. With one of that kind
    // already in the list, the name starts as '' and the person has to tell the two apart.
    const start = startOf(providerType, providers)
    dispatch({ type: 'SELECT_PROVIDER', providerType, ...start })
    // Opens the section where something in it needs attention: a name still to be given, or a kind
    // without a key, for which name and address are all there is to fill in.
    setAdvanced(!start.displayName || !getProviderMetadata(providerType).requiresAPIKey)
  }
  // A new kind puts the cursor where the person goes on: into the name where it needs one, else the key.
  useEffect(() => {
    if (!type) return undefined
    // The name field gets the cursor only if it is there and empty. Otherwise the key field does,
    // and for a named kind without a key neither is focused.
    const frame = requestAnimationFrame(() => {
      const field = nameField.current?.value === '' ? nameField.current : keyField.current
      field?.focus()
      // A key typed for another company is replaced by the next one pasted.
      field?.select()
    })
    // Choosing another kind before the frame comes, or closing the form, drops the pending focus.
    return () => cancelAnimationFrame(frame)
  }, [type])
  useEffect(() => {
    // After a failed check the cursor goes to what has to be corrected: the missing address first,
    // since without it a key cannot be tried, else the key.
    if (state.allowBypass) (lacksAddress ? addressField : keyField).current?.focus()
  }, [lacksAddress, state.allowBypass])

  const save = async (skipValidation: boolean) => {
    // Both buttons and the Enter key lead here, so a save under way has to stop a second one from
    // adding the connection twice.
    if (!type || isSaving) return
    const { config, shownURL } = connectionOf(type, state)
    if (shownURL !== state.baseURL) dispatch({ type: 'SET_BASE_URL', value: shownURL })
    setSaving(true)
    try {
      await rpcClient.providerConfig.add.call({ config, skipValidation })
    } catch (error) {
      // A refusal that the procedure defines can be passed over unless its code is BAD_REQUEST.
      // Any other error, such as a lost connection, gets a general message and no "Save anyway".
      const refusal = refusalOf(error)
      dispatch(refusal)
      // The name or the address is taken: both are there to be changed.
      if (!refusal.allowBypass) setAdvanced(true)
      // Only a failure frees the form again; after a success it stays locked, so the same
      // connection cannot be sent once more.
      setSaving(false)
      return
    }
    // Whoever closed the form meanwhile may be filling in the next one.
    if (!form.current) return
    // The key is wiped from the state and from the input before the caller is told, as the form
    // may stay on the page afterwards.
    dispatch({ type: 'SET_API_KEY', value: '' })
    if (keyField.current) keyField.current.value = ''
    onSuccess()
  }
  const submit = (event: FormEvent) => {
    event.preventDefault()
    // The form may stand inside another surface that has one.
    event.stopPropagation()
    // The promise can be dropped: save turns a failed call into state itself.
    void save(false)
  }

  // A check that failed is about the key, or the address that it needs; any other refusal about the connection as a whole.
  const isAddressRefused = state.allowBypass && lacksAddress
  // Together with isAddressRefused this gives the message one place. A failed check with an
  // address present marks the key; the same check without one marks the address. A taken name, or
  // a failed check of a kind without a key, marks neither, and the message comes below the fields.
  const isKeyRefused = state.allowBypass && takesKey && !lacksAddress
  // Rendered in one of three places at a time, so its id stays unique and aria-describedby on the
  // marked field finds it.
  const refusal = errorMessage !== null && (
    <p className="text-sm wrap-anywhere text-destructive-ink" id={errorId} role="alert">
      {errorMessage}
    </p>
  )
  return (
    <form autoComplete="off" className="grid gap-5 text-left" onSubmit={submit} ref={form}>
      {showTitle && <h2 className="text-lg font-semibold">Add a provider</h2>}
      <div className="grid gap-4">
        <div className="grid gap-2">
          <LabeledField htmlFor="provider-type" label="Provider">
            <Select items={PROVIDER_WORDS} onValueChange={choose} readOnly={isSaving} value={type ?? null}>
              <SelectTrigger className="w-full" id="provider-type">
                <SelectValue placeholder="Choose where your models come from" />
              </SelectTrigger>
              <SelectContent>
                {ADDABLE_PROVIDERS.map((provider) => (
                  <SelectItem key={provider.type} label={provider.name} value={provider.type}>
                    <ProviderWords provider={provider} />
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          </LabeledField>
          {metadata?.url && <ProviderLinks keyURL={metadata.api.keyURL} name={metadata.name} url={metadata.url} />}
        </div>
        {takesKey && (
          <LabeledField htmlFor="api-key" label="API key">
            {/* Without a value of React's: that would be written into the page as an attribute. */}
            <Input
              aria-describedby={isKeyRefused ? errorId : undefined}
              aria-invalid={isKeyRefused || undefined}
              autoComplete="off"
              className="font-mono"
              id="api-key"
              onChange={({ target }) => dispatch({ type: 'SET_API_KEY', value: target.value })}
              placeholder={metadata?.api.keyFormat}
              readOnly={isSaving}
              ref={keyField}
              spellCheck={false}
              type="password"
            />
            {isKeyRefused && refusal}
          </LabeledField>
        )}
        {type && (
          <Collapsible onOpenChange={setAdvanced} open={isAdvanced}>
            <CollapsibleTrigger className="group/advanced flex items-center gap-1 text-sm text-muted-foreground hover:text-foreground">
              <ChevronRight className="transition-transform group-data-[state=open]/advanced:rotate-90" size={14} />
              Name and address
            </CollapsibleTrigger>
            <CollapsibleContent className="grid gap-4 pt-3">
              <LabeledField htmlFor="display-name" label="Name">
                <Input
                  id="display-name"
                  onChange={({ target }) => dispatch({ type: 'SET_DISPLAY_NAME', value: target.value })}
                  placeholder={metadata?.name}
                  readOnly={isSaving}
                  ref={nameField}
                  value={displayName}
                />
              </LabeledField>
              <LabeledField description={addressHelp(metadata)} htmlFor="base-url" label="Base URL">
                <Input
                  aria-describedby={isAddressRefused ? errorId : undefined}
                  aria-invalid={isAddressRefused || undefined}
                  className="font-mono"
                  id="base-url"
                  onChange={({ target }) => dispatch({ type: 'SET_BASE_URL', value: target.value })}
                  placeholder={metadata?.api.defaultBaseURL || 'https://'}
                  readOnly={isSaving}
                  ref={addressField}
                  spellCheck={false}
                  value={state.baseURL}
                />
                {isAddressRefused && refusal}
              </LabeledField>
            </CollapsibleContent>
          </Collapsible>
        )}
        {!isKeyRefused && !isAddressRefused && refusal}
      </div>
      <div className="flex justify-end gap-2">
        {state.allowBypass && (
          <Button disabled={isSaving} onClick={() => void save(true)} type="button" variant="outline">
            Save anyway
          </Button>
        )}
        <Button disabled={!type || isSaving} type="submit" variant="brand">
          {isSaving && <Spinner className="size-3.5" delay={0} />}
          {submitLabel}
        </Button>
      </div>
    </form>
  )
}

const ProviderWords = ({ provider: { name, type } }: { provider: ProviderMetadata }) => (
  <span className="flex items-center gap-2">
    <AIProviderIcon className="size-4" type={type} />
    {name}
  </span>
)
/**
 * Maps each type to its icon and name for the select's items. It is built once as the module
 * loads, since the list of addable kinds does not change.
 */
const PROVIDER_WORDS = Object.fromEntries(
  ADDABLE_PROVIDERS.map((provider) => [provider.type, <ProviderWords key={provider.type} provider={provider} />]),
)

/**
 * The openai-compatible case comes first, so it keeps its own help whether or not it requires a
 * key. The comparison with false keeps a missing metadata from being taken for a server on this
 * computer.
 */
function addressHelp(metadata: ProviderMetadata | undefined): string | undefined {
  if (metadata?.type === 'openai-compatible') return 'Where the server answers, up to the part before /chat/completions.'
  return metadata?.requiresAPIKey === false ? 'Where the server on this computer answers. Start it before you add it.' : undefined
}
