/*
 * Renders one release: the summary if there is one, then a grid of feature cards, then the rest of
 * the notes as Markdown. `whatsNewOf` and `detailOf` cut the same body at the same section, so a
 * feature isn't repeated in the text below the cards. `withFeatures={false}` leaves out the cards
 * but doesn't bring their section back into that text. Each card keeps its own record of a failed
 * picture or video.
 */
import { Image } from 'lucide-react'
import { useState } from 'react'
import type { Release } from '../../../../shared/updates.ts'
import { useReducedMotion } from '../../../kit/hooks/use-reduced-motion.ts'
import { Markdown } from '../../../common/markdown/markdown.tsx'
import { Prose } from '../../../common/markdown/prose.tsx'
import { useMediaLocation, useReleases } from './releases.ts'
import { detailOf, whatsNewOf, type Feature } from './whats-new.ts'

type NotesProps = { release: Release; withFeatures?: boolean }

export function Notes({ release, withFeatures = true }: NotesProps) {
  // The time of the last fetch stands in for the current time, so `waiting` doesn't change between
  // fetches. It is 0 until the list has loaded, and a release marked as pending then counts as
  // waiting.
  const { dataUpdatedAt: now } = useReleases()
  const mediaLocation = useMediaLocation()
  const whatsNew = withFeatures ? whatsNewOf(release, { mediaLocation, now }) : undefined
  const detail = detailOf(release)
  return (
    <div className="@container grid min-w-0 gap-5 select-text">
      {release.summary && <p className="text-base text-pretty">{release.summary}</p>}
      {whatsNew && (
        <div className="grid gap-x-4 gap-y-5 @md:grid-cols-2">
          {whatsNew.features.map((feature) => (
            <FeatureCard feature={feature} isWaiting={whatsNew.waiting} key={feature.title} />
          ))}
        </div>
      )}
      {detail && (
        <Prose headings="session" size="sm">
          <Markdown markdown={detail} />
        </Prose>
      )}
    </div>
  )
}

const MEDIA = 'aspect-3/2 w-full rounded-xl bg-muted object-cover object-top'

/** A feature of a release, with a picture or video. `isWaiting` means that the picture isn't available yet. */
function FeatureCard({ feature: { line, media, title }, isWaiting = false }: { feature: Feature; isWaiting?: boolean }) {
  // With reduced motion the video doesn't start by itself, so it gets controls to start it with.
  const isStill = useReducedMotion()
  // Set once and not reset while the card is mounted. It is checked before everything else, so
  // after a failed load neither the media nor the placeholder shows, only the title and line.
  const [isLost, setLost] = useState(false)
  const lose = () => setLost(true)
  return (
    <section className="grid min-w-0 content-start gap-2">
      {isLost ? null : media?.video ? (
        <video
          autoPlay={!isStill}
          className={MEDIA}
          controls={isStill}
          crossOrigin="anonymous"
          loop
          muted
          onError={lose}
          playsInline
          poster={media.poster}
          src={media.video}
        />
      ) : media ? (
        <img alt="" className={MEDIA} crossOrigin="anonymous" onError={lose} src={media.poster} />
      ) : (
        isWaiting && (
          <div aria-hidden className={`${MEDIA} grid place-items-center text-muted-foreground`}>
            <Image size={20} />
          </div>
        )
      )}
      <div>
        <h3 className="text-base font-semibold">{title}</h3>
        {line && (
          <Prose className="text-pretty text-soft-foreground" headings="session" size="sm">
            <Markdown markdown={line} />
          </Prose>
        )}
      </div>
    </section>
  )
}
