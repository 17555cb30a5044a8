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

type Options = {
  /** Begins as the field. */
  beginsOpen?: boolean
  onClose?: () => void
}

/** The state of a name that turns into a field to change it. An emptied field leaves the name as it was. */
export function useInlineRename(name: string, save: (name: string) => void, { beginsOpen, onClose }: Options = {}): InlineRename {
  const [value, setValue] = useState(beginsOpen ? name : undefined)
  const close = () => {
    setValue(undefined)
    onClose?.()
  }
  return {
    value,
    start: () => setValue(name),
    change: setValue,
    submit() {
      const wanted = value?.trim()
      if (wanted && wanted !== name) save(wanted)
      close()
    },
    cancel: close,
  }
}
