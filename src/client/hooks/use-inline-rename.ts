import { useState } from 'react'

export type InlineRename = {
  /** What is in the field; undefined while the name only shows. */
  value: string | undefined
  start: () => void
  change: (value: string) => void
  /** Closes the field and saves what is new in it. */
  submit: () => void
  /** Closes the field without saving. */
  cancel: () => void
}

/** The state of a name that turns into a field to change it, or begins as one. An emptied field leaves the name as it was. */
export function useInlineRename(name: string, save: (name: string) => void, beginsOpen = false): InlineRename {
  const [value, setValue] = useState(beginsOpen ? name : undefined)
  return {
    value,
    start: () => setValue(name),
    change: setValue,
    submit() {
      const wanted = value?.trim()
      setValue(undefined)
      if (wanted && wanted !== name) save(wanted)
    },
    cancel: () => setValue(undefined),
  }
}
