import { Button } from '../../../kit/ui/button.tsx'

/** A secondary link below a page's card, for continuing without the main button. */
export const QuietLink = ({ label, onClick }: { label: string; onClick: () => void }) => (
  <Button className="mt-3 self-center text-muted-foreground" onClick={onClick} size="xs" type="button" variant="ghost">
    {label}
  </Button>
)
