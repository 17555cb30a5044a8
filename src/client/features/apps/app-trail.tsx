/*
 * Draws a two-part trail: the word Apps, then the app's name. The index decides how a part looks
 * and acts: part 0 is muted and sits in a button, while part 1 is medium weight and sits in a
 * plain span.
 */
import { APPS_HREF } from '../../../shared/screen-routes.ts'
import { PathSeparator } from '../../common/files/trail/path-separator.tsx'
import { FoldingTrail } from '../../common/tabs/folding-trail/folding-trail.tsx'
import { useCrumbClicks } from '../../common/tabs/folding-trail/use-crumb-clicks.ts'
import { PlaceIcon } from '../../common/screen-names/place-icon.tsx'

type AppTrailProps = { name: string; onVisit: (href: string) => void }

/** An app's name after a link back to the Apps place. */
export function AppTrail({ name, onVisit }: AppTrailProps) {
  // Spread onto the button together with APPS_HREF, so a visit to the Apps place goes out through
  // `onVisit`. The name gets no handlers.
  const clicksOf = useCrumbClicks(onVisit)
  return (
    <FoldingTrail
      className="text-sm"
      cutsAtEnd={() => true}
      foldMark={<PlaceIcon className="size-3.5" place="apps" />}
      labelClassName={(index) => (index ? 'px-1 font-medium' : 'px-1 text-soft-foreground')}
      labels={['Apps', name]}
      separator={<PathSeparator className="mx-0.5" />}
      trail={name}
      wrapPart={(content, index) =>
        index ? (
          <span className="flex py-0.5">{content}</span>
        ) : (
          <button className="flex rounded-sm py-0.5 hover:bg-accent" type="button" {...clicksOf(APPS_HREF)}>
            {content}
          </button>
        )
      }
    />
  )
}
