import { useReducer, useRef, useState, type FormEvent } from 'react'
import { addProviderReducer, type AddProviderState } from './add-provider-reducer.ts'
import { isOfAdvanced, refusalOf } from './save-provider.ts'

/** The state of a form that describes a connection, and how such a form is saved. */
export function useConnectionForm(start: AddProviderState, startsAdvanced: boolean) {
  const [state, dispatch] = useReducer(addProviderReducer, start)
  const [isAdvanced, setAdvanced] = useState(startsAdvanced)
  /** Also once it is saved, until the caller has moved on. */
  const [isSaving, setSaving] = useState(false)
  const form = useRef<HTMLFormElement>(null)

  /**
   * Sends the connection, and says in the form what it was refused for. Answers what came back where it is saved and the form still
   * stands: whoever closed that meanwhile may be filling in the next one.
   */
  const save = async <Answer>(shownURL: string, send: () => Promise<Answer>): Promise<{ answer: Answer } | undefined> => {
    if (isSaving) return undefined
    if (shownURL !== state.baseURL) dispatch({ type: 'SET_BASE_URL', value: shownURL })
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
      // The form may stand inside another surface that has one.
      event.stopPropagation()
      submit()
    },
    ref: form,
  })
  const fieldsProps = { dispatch, isAdvanced, isSaving, onAdvancedChange: setAdvanced, state }
  return { dispatch, fieldsProps, formProps, isSaving, save, setAdvanced, state }
}
