import { Check } from 'lucide-react'
import type { MouseEvent } from 'react'
import { useTimedFlag } from '../hooks/use-timed-flag.ts'
import { IconButton, type IconButtonProps } from './icon-button.tsx'

type ConfirmedIconButtonProps = Omit<IconButtonProps, 'onClick' | 'isAnswering'> & {
  successTooltip?: string
  /** If it returns a promise, the confirmation waits for it. A failure isn't confirmed, and the handler must report it. */
  onClick?: (event: MouseEvent<HTMLButtonElement>) => unknown
}

/** An icon button that confirms its success for two seconds. */
export function ConfirmedIconButton({ icon, onClick, successTooltip = 'Done!', tooltip, ...props }: ConfirmedIconButtonProps) {
  const { active, trigger } = useTimedFlag()
  const press = async (event: MouseEvent<HTMLButtonElement>) => {
    try {
      await onClick?.(event)
    } catch {
      return
    }
    trigger()
  }
  return (
    <IconButton
      aria-label={tooltip}
      {...props}
      icon={active ? Check : icon}
      isAnswering={active}
      onClick={(event) => void press(event)}
      tooltip={active ? successTooltip : tooltip}
    />
  )
}
