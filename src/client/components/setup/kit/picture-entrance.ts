import { useContext, useLayoutEffect, useState, type RefObject } from 'react'
import { useDecodedEntrance } from '../../../hooks/use-decoded-images.ts'
import { cn } from '../../../lib/cn.ts'
import { PageSwitchContext } from '../frame/page-switch.tsx'
import { flyPieces } from '../hero-morph.ts'
import { SETUP_PICTURES } from '../setup-pictures.ts'

/** For the root of one of setup's pictures. What moves in it waits at its start until all of it can be seen. */
export function useSetupPictureEntrance(): string {
  const { className, isReady } = useDecodedEntrance(SETUP_PICTURES)
  return cn(className, !isReady && '**:[animation-play-state:paused]')
}

/** Lets a picture arrive out of the pieces of the page before's, if the two share one. Such a picture holds back its own entrance. */
export function useHeroPieces(picture: RefObject<HTMLElement | null>): boolean {
  const pages = useContext(PageSwitchContext)
  const [isMorphing] = useState(pages?.sharesPicture ?? false)
  const heroes = pages?.heroes
  useLayoutEffect(() => {
    const root = picture.current
    if (!root || !heroes) return undefined
    const before = heroes.take(root)
    if (isMorphing && before?.isConnected) flyPieces(root, before)
    return () => heroes.giveUp(root)
  }, [heroes, isMorphing, picture])
  return isMorphing
}
