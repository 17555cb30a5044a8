import { Check } from 'lucide-react'
import type { MouseEvent } from 'react'
import { useTimedFlag } from '../hooks/use-timed-flag.ts'
import { IconButton, type IconButtonProps } from './icon-button.tsx'

type ConfirmedIconButtonProps = Omit<IconButtonProps, 'onClick' | 'isAnswering'> & {
  successTooltip?: string
  /** What it answers with a promise is confirmed once that is done; a failure, which the handler tells, never. */
  onClick?: (event: MouseEvent<HTMLButtonElement>) => unknown
}

/** Says for two seconds that what it was pressed for is done. */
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
