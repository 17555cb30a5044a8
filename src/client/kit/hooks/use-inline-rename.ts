import { useState } from 'react'

export type InlineRename = {
  /** The text in the field. Undefined while the name is only shown. */
  value: string | undefined
  start: () => void
  change: (value: string) => void
  /** Closes the field and saves the text if it has changed. */
  submit: () => void
  /** Closes the field without saving. */
  cancel: () => void
}

type Options = {
  beginsOpen?: boolean
  onClose?: () => void
}

/** The state of a name that can be edited in place. Emptying the field keeps the old name. */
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
