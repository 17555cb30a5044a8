import { cn } from '../../../kit/tools/cn.ts'
import { PROJECT_COLORS, projectColor, projectTint } from '../../chat/projects/state/project-colors.ts'

/** The colours for a new workspace: grey, and the first ones from those of projects. */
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
