import { cn } from '../../../lib/cn.ts'
import { PROJECT_COLORS, projectColor, projectTint } from '../../../lib/projects/project-colors.ts'

/** What a new workspace can have: grey, and the first of the colours that projects have too. */
export const WORKSPACE_COLORS: readonly string[] = ['gray', ...PROJECT_COLORS.slice(0, 8)]

/** A workspace's colour; one that this build doesn't know is grey. */
export function WorkspaceDot({ className, color }: { className?: string; color: string }) {
  const known = PROJECT_COLORS.some((each) => each === color) ? projectColor({ color }) : undefined
  return (
    <span
      aria-hidden
      className={cn('size-3 shrink-0 rounded-full', known ? 'tint bg-tint' : 'bg-muted-foreground', className)}
      style={known && projectTint(known)}
    />
  )
}
