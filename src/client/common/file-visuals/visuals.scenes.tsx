import { useState } from 'react'
import { flushSync } from 'react-dom'
import { FittedFileVisual } from './file-visual.tsx'
import { FileSystemIconSpriteSheet } from './sprite-sheet.tsx'

/** A hundred files in a box that shows three at a time, once the test can answer their requests. */
export function Thumbnails() {
  const [isShown, setShown] = useState(false)
  Object.assign(window, { show: (wanted: boolean) => flushSync(() => setShown(wanted)) })
  return (
    <div className="h-64 w-96 overflow-y-auto bg-background" data-scroller>
      <FileSystemIconSpriteSheet />
      {isShown &&
        Array.from({ length: 100 }, (_, index) => (
          <div className="flex h-20 items-center justify-center" data-row={index} key={index}>
            <FittedFileVisual
              box={{ width: 4.75, height: 4 }}
              file={{ name: `photo ${index}.jpg`, previewImageUrl: `https://pictures.test/${index}.svg` }}
              pageClassName="w-12"
            />
          </div>
        ))}
    </div>
  )
}
