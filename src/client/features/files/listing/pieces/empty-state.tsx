/*
 * Fills its container with a centered message and, if the caller passes an action, a button that
 * runs it.
 */
import { Button } from '../../../../kit/ui/button.tsx'
import type { ListingAction } from '../contracts.ts'

/**
 * The parent must have a definite height, or `size-full` can't center this vertically.
 */
export const FileSystemEmptyState = ({ action, label }: { label: string; action?: ListingAction }) => (
  <div className="flex size-full flex-col items-center justify-center gap-3 p-6 text-center text-sm text-muted-foreground">
    <p className="max-w-80 text-pretty wrap-anywhere">{label}</p>
    {action && (
      <Button size="sm" variant="outline" onClick={action.onPress}>
        {action.label}
      </Button>
    )}
  </div>
)
