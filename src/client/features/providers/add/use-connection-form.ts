import { useReducer, useRef, useState, type FormEvent } from 'react'
import { addProviderReducer, type AddProviderState } from './add-provider-reducer.ts'
import { connectionFromForm, isOfAdvanced, refusalOf, refusalOfKey } from './save-provider.ts'

/** The state of a form that describes a connection, and how it is saved. */
export function useConnectionForm(start: AddProviderState, startsAdvanced: boolean) {
  const [state, dispatch] = useReducer(addProviderReducer, start)
  const [isAdvanced, setAdvanced] = useState(startsAdvanced)
  /** Stays true after saving, until the caller has moved on. */
  const [isSaving, setSaving] = useState(false)
  const form = useRef<HTMLFormElement>(null)

  /**
   * Sends the connection and shows an error in the form if it is refused. Returns the answer if it was saved and the form is still there:
   * the person may have closed it and be filling in the next one.
   */
  const save = async <Answer>(
    { shownURL, skipValidation }: { shownURL: string; skipValidation: boolean },
    send: () => Promise<Answer>,
  ): Promise<{ answer: Answer } | undefined> => {
    if (isSaving) return undefined
    if (shownURL !== state.baseURL) dispatch({ type: 'SET_BASE_URL', value: shownURL })
    const { selectedProviderType: type } = state
    const strayKey = type && !skipValidation && refusalOfKey(connectionFromForm(type, state).config)
    if (strayKey) {
      dispatch(strayKey)
      return undefined
    }
    setSaving(true)
    let answer: Answer
    try {
      answer = await send()
    } catch (error) {
      const refusal = refusalOf(error)
      dispatch(refusal)
      if (isOfAdvanced(refusal)) setAdvanced(true)
      setSaving(false)
      return undefined
    }
    return form.current ? { answer } : undefined
  }

  const formProps = (submit: () => void) => ({
    autoComplete: 'off',
    onSubmit(event: FormEvent) {
      event.preventDefault()
      // The form may be inside another form, which must not submit too.
      event.stopPropagation()
      submit()
    },
    ref: form,
  })
  const fieldsProps = { dispatch, isAdvanced, isSaving, onAdvancedChange: setAdvanced, state }
  return { dispatch, fieldsProps, formProps, isSaving, save, setAdvanced, state }
}
