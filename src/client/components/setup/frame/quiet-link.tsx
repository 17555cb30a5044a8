import { Button } from '../../ui/button.tsx'

/** A way on other than Continue, under a page's card. */
export const QuietLink = ({ label, onClick }: { label: string; onClick: () => void }) => (
  <Button className="mt-3 self-center text-muted-foreground" onClick={onClick} size="xs" type="button" variant="ghost">
    {label}
  </Button>
)
