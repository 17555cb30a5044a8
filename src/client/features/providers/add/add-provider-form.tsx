import { useQuery } from '@tanstack/react-query'
import { lacksKey, type AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { getProviderMetadata, type ProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { AIProviderTypeSchema, type AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { type ReactNode, useEffect, useId, useRef } from 'react'
import { createPortal } from 'react-dom'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { AIProviderIcon } from '../../../common/providers/ai-provider-icon.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../kit/ui/select.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import { EMPTY_FORM } from './add-provider-reducer.ts'
import { ConnectionFields } from './connection-fields.tsx'
import { LabeledField, ProviderLinks } from './labeled-field.tsx'
import { OpenRouterWay } from './openrouter-way.tsx'
import { ADDABLE_PROVIDERS, connectionFromForm, startOf } from './save-provider.ts'
import { useConnectionForm } from './use-connection-form.ts'
import { WorkingButton } from '../../../kit/ui/working-button.tsx'
import { WordsWithCommands } from './words-with-commands.tsx'

type AddProviderFormProps = {
  /** Shown at the start of the row with the form's buttons. */
  back?: ReactNode
  /** The element for the form's buttons, null until it is there. By default they are below the fields. */
  buttonsIn?: HTMLElement | null
  /** Called with the new connection's id. */
  onSuccess: (id: AIProviderConfigId | undefined) => void
  providers: readonly { type: AIProviderType }[]
  showTitle?: boolean
  /** The kind of provider that is selected when the form opens. */
  startType?: AIProviderType
  submitLabel?: string
}

/**
 * Connects a model provider by its key, or a server on the person's computer. Until the main process has the key, it exists only in its
 * field and in this form's state, never in a query cache or an attribute of the page.
 */
export function AddProviderForm({
  back,
  buttonsIn,
  onSuccess,
  providers,
  showTitle = true,
  startType,
  submitLabel = 'Add a provider',
}: AddProviderFormProps) {
  const { dispatch, fieldsProps, formProps, isSaving, save, setAdvanced, state } = useConnectionForm(
    startType ? { ...EMPTY_FORM, selectedProviderType: startType, ...startOf(startType, providers) } : EMPTY_FORM,
    startType !== undefined && !getProviderMetadata(startType).requiresAPIKey,
  )
  const formId = useId()
  const keyring = useQuery(rpcClient.providerConfig.whyKeysAreNotSaved.queryOptions())

  const { selectedProviderType: type } = state
  const metadata = type && getProviderMetadata(type)
  // A kind without an address of its own stands for any server, and many of those need no key.
  const whyNoKeys = metadata?.requiresAPIKey && metadata.api.defaultBaseURL ? keyring.data : undefined
  const maySkipCheck = state.allowBypass && type !== undefined && !lacksKey(connectionFromForm(type, state).config)

  const choose = (chosen: string) => {
    const providerType = AIProviderTypeSchema.parse(chosen)
    const start = startOf(providerType, providers)
    dispatch({ type: 'SELECT_PROVIDER', providerType, ...start })
    setAdvanced(!start.displayName || !getProviderMetadata(providerType).requiresAPIKey)
  }

  const add = async (skipValidation: boolean) => {
    if (!type) return
    const { config, shownURL } = connectionFromForm(type, state)
    const saved = await save({ shownURL, skipValidation }, () => rpcClient.providerConfig.add.call({ config, skipValidation }))
    if (!saved) return
    dispatch({ type: 'SET_API_KEY', value: '' })
    onSuccess(saved.answer?.id)
  }

  const buttons = !whyNoKeys && (
    <>
      {maySkipCheck && (
        <Button disabled={isSaving} onClick={() => void add(true)} type="button" variant="outline">
          Save anyway
        </Button>
      )}
      <Button disabled={!type || isSaving} form={formId} type="submit" variant="brand">
        {isSaving && <Spinner className="size-3.5" delay={0} />}
        {submitLabel}
      </Button>
    </>
  )
  return (
    <form {...formProps(() => void add(false))} className="grid gap-5 text-left" id={formId}>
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
          {metadata?.url && !whyNoKeys && <ProviderLinks keyURL={metadata.api.keyURL} name={metadata.name} url={metadata.url} />}
        </div>
        {whyNoKeys ? (
          <KeyringNotice isAsking={keyring.isFetching} onRetry={() => void keyring.refetch()} why={whyNoKeys} />
        ) : (
          type && (
            <>
              {type === 'openrouter' && <OpenRouterWay disabled={isSaving} displayName={state.displayName} onConnected={onSuccess} />}
              <ConnectionFields {...fieldsProps} isKeySecond={type === 'openrouter'} type={type} />
            </>
          )
        )}
      </div>
      {buttonsIn && createPortal(buttons, buttonsIn)}
      {buttonsIn === undefined && (back || buttons) && (
        <div className="flex justify-end gap-2">
          {back && <div className="mr-auto">{back}</div>}
          {buttons}
        </div>
      )}
    </form>
  )
}

const ProviderWords = ({ provider: { name, type } }: { provider: ProviderMetadata }) => (
  <span className="flex items-center gap-2">
    <AIProviderIcon className="size-4" type={type} />
    {name}
  </span>
)
const PROVIDER_WORDS = Object.fromEntries(
  ADDABLE_PROVIDERS.map((provider) => [provider.type, <ProviderWords key={provider.type} provider={provider} />]),
)

type KeyringNoticeProps = { isAsking: boolean; onRetry: () => void; why: string }

/** Replaces the key's field when this computer has no keyring to protect the key with. */
function KeyringNotice({ isAsking, onRetry, why }: KeyringNoticeProps) {
  const notice = useRef<HTMLDivElement>(null)
  // In a low window the notice would be below the visible part.
  useEffect(() => {
    // In braces, because browsers return a promise here, which React would take for the effect's cleanup.
    notice.current?.scrollIntoView({ block: 'nearest' })
  }, [why])
  return (
    <div className="grid scroll-my-6 justify-items-start gap-3 rounded-xl bg-warning-soft p-3 text-sm" ref={notice} role="alert">
      <div className="w-full wrap-anywhere">
        <WordsWithCommands text={why} />
      </div>
      <p className="text-soft-foreground">A server on this computer, such as Ollama, needs no key: you can choose one above.</p>
      <WorkingButton isWorking={isAsking} onClick={onRetry} size="sm">
        {isAsking && <Spinner className="size-3.5" delay={0} />}
        Try again
      </WorkingButton>
    </div>
  )
}
