import type { ReactNode } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { onDemand } from '../../../../kit/tools/on-demand.ts'

export type RollingTextProps = { children?: ReactNode; className?: string; rollKey: string }

const useRoll = onDemand(() => import('./rolling-words.tsx'))

/** Text that rolls in place when `rollKey` changes. It doesn't move until the code for the animation has loaded. */
export function RollingText(props: RollingTextProps) {
  const roll = useRoll(true)
  if (roll) return <roll.RollingWords {...props} />
  return (
    <span className={cn('relative block min-w-0', props.className)}>
      <span className="block truncate">{props.children}</span>
    </span>
  )
}
