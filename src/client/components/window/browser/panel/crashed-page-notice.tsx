import { TriangleAlert } from 'lucide-react'
import { Button } from '../../../ui/button.tsx'
import { PageNotice } from './page-notice.tsx'

/** For a page that went away each time that it was opened. */
export const CrashedPageNotice = ({ onReload }: { onReload: () => void }) => (
  <PageNotice
    heading="This page crashed"
    icon={<TriangleAlert />}
    text="Something went wrong while showing it. Reloading usually brings it back."
  >
    <Button onClick={onReload} size="sm" type="button" variant="outline">
      Reload
    </Button>
  </PageNotice>
)
