/*
 * Checks that `pictureAlone` removes hidden data without changing a pixel, and that it survives
 * broken input. Sharp both draws the pictures and reads the results.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { pictureAlone } from './picture-alone.ts'

/**
 * The latitude is in degrees, minutes and seconds as fractions: 3230/100 is 32.3 seconds.
 */
const told = { IFD0: { Copyright: 'Nora Reed' }, IFD3: { GPSLatitudeRef: 'N', GPSLatitude: '51/1 30/1 3230/100' } }
const drawn = () =>
  sharp({ create: { width: 40, height: 20, channels: 3, background: 'teal' } })
    .withExif(told)
    .withXmp('<x>Nora Reed</x>')

test('a picture is sent as it looks, without its place and author', async () => {
  for (const [type, file] of [
    ['image/jpeg', await drawn().withMetadata({ orientation: 6 }).withExifMerge(told).jpeg().toBuffer()],
    ['image/jpeg', await drawn().jpeg({ progressive: true }).toBuffer()],
    ['image/png', await drawn().png().toBuffer()],
    ['image/webp', await drawn().webp().toBuffer()],
  ] as const) {
    // Without this, the check below could pass because the name was never written.
    expect(file.includes('Nora Reed')).toBe(true)
    // Phones append a short video there, and some programs leave the parts that were cropped.
    const behind = Buffer.from('And what Nora Reed said')
    const alone = Buffer.concat(pictureAlone(new Uint8Array(Buffer.concat([file, behind])), type))
    expect(alone.includes('Nora Reed')).toBe(false)
    expect(await sharp(alone).raw().toBuffer()).toEqual(await sharp(file).raw().toBuffer())
    const { exif, orientation } = await sharp(alone).metadata()
    const { orientation: given } = await sharp(file).metadata()
    // A JPEG keeps a rebuilt Exif block of 32 bytes: 6 for its mark, 8 for the TIFF header and 18
    // for a directory with one entry, the rotation.
    expect([orientation, exif?.length]).toEqual(type === 'image/jpeg' ? [given, 32] : [undefined, undefined])
  }
})

test('half a picture stays half a picture', () => {
  // The second array announces a segment of 40 bytes but ends after 14 in total.
  for (const bytes of [
    [255, 216, 255],
    [255, 216, 255, 225, 0, 40, 69, 120, 105, 102, 0, 0, 73, 73],
    [255, 216, 255, 218, 0, 2, 9, 255],
    [137, 80, 78, 71, 13, 10, 26, 10, 0, 0],
    [82, 73, 70, 70, 99, 0, 0, 0, 87, 69, 66, 80, 86, 80, 56, 88, 10, 0, 0, 0],
  ])
    for (const type of ['image/jpeg', 'image/png', 'image/webp'] as const)
      expect(() => pictureAlone(Uint8Array.from(bytes), type)).not.toThrow()
})
