import type { IconName } from './glyphs.ts'

/** One stroke or surface on a grid of 24 by 24. */
export type IconPrimitive =
  | { t: 'path'; d: string; fill: boolean }
  | { t: 'line'; x1: number; y1: number; x2: number; y2: number }
  | { t: 'polyline'; points: string }
  | { t: 'polygon'; points: string; fill: boolean }
  | { t: 'circle'; cx: number; cy: number; r: number; fill: boolean }
  | { t: 'rect'; x: number; y: number; width: number; height: number; rx: number | undefined }

export const iconPrimitiveBuilders = {
  path: (d: string, fill = false): IconPrimitive => ({ t: 'path', d, fill }),
  line: (x1: number, y1: number, x2: number, y2: number): IconPrimitive => ({ t: 'line', x1, y1, x2, y2 }),
  polyline: (points: string): IconPrimitive => ({ t: 'polyline', points }),
  polygon: (points: string, fill = false): IconPrimitive => ({ t: 'polygon', points, fill }),
  circle: (cx: number, cy: number, r: number, fill = false): IconPrimitive => ({ t: 'circle', cx, cy, r, fill }),
  rect: (x: number, y: number, width: number, height: number, rx?: number): IconPrimitive =>
    ({ t: 'rect', x, y, width, height, rx }),
}

const { path, line, polyline, polygon, circle, rect } = iconPrimitiveBuilders

/** With round caps, the shortest of lines is a dot as wide as the stroke. */
const dot = (x: number, y: number) => line(x, y, x + 0.01, y)

export const envelopeShape = [
  path('M4 4h16a2 2 0 0 1 2 2v12a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2Z'),
  polyline('22 6, 12 13, 2 6'),
]
export const starPoints =
  '12 2, 15.09 8.26, 22 9.27, 17 14.14, 18.18 21.02, 12 17.77, 5.82 21.02, 7 14.14, 2 9.27, 8.91 8.26, 12 2'

const bell = path('M6 10a6 6 0 0 1 12 0c0 4.5 1.2 6 2.5 7h-17C4.8 16 6 14.5 6 10Z')
const clapper = path('M10 20.5a2.2 2.2 0 0 0 4 0')
const pinShape = [path('M8.5 3h7M9.5 3v5.5l-3 3.5v3h11v-3l-3-3.5V3'), line(12, 15, 12, 21)]
const eye = [path('M2 12s3.6-7 10-7 10 7 10 7-3.6 7-10 7S2 12 2 12Z'), circle(12, 12, 3)]
const padlock = [rect(3, 11, 18, 11, 2), path('M7 11V7a5 5 0 0 1 10 0v4')]
const videoCamera = [polygon('23 7, 16 12, 23 17, 23 7'), rect(1, 5, 15, 14, 2)]
const microphone = [rect(9, 2, 6, 11, 3), path('M5 11a7 7 0 0 0 14 0'), line(12, 18, 12, 22), line(8, 22, 16, 22)]
const page = [
  path('M13.5 2.5h-7a2 2 0 0 0-2 2v15a2 2 0 0 0 2 2h11a2 2 0 0 0 2-2v-11Z'),
  polyline('13.5 2.5, 13.5 8.5, 19.5 8.5'),
]
const storageBox = [rect(2, 3, 20, 5, 1), path('M4 8v11a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2V8')]
const personInFront = [circle(9, 8, 4), path('M2 21a7 7 0 0 1 14 0')]

export const iconShapes: Readonly<Record<IconName, readonly IconPrimitive[]>> = {
  'menu': [line(3, 6, 21, 6), line(3, 12, 21, 12), line(3, 18, 21, 18)],
  'search': [circle(11, 11, 8), line(21, 21, 16.65, 16.65)],
  'compose': [
    line(13, 20, 20, 20),
    path('M4 20l1.2-4.6L16.4 4.2a2 2 0 0 1 2.8 0l.6.6a2 2 0 0 1 0 2.8L8.6 18.8Z'),
  ],
  'send': [line(22, 2, 11, 13), polygon('22 2, 15.5 21.5, 11 13, 2.5 8.5')],
  'attach': [
    path(
      'M20 11.5l-8.3 8.3a5 5 0 0 1-7.1-7.1l8.6-8.6a3.3 3.3 0 0 1 4.7 4.7l-8.4 8.4a1.7 1.7 0 0 1-2.4-2.4l7.6-7.6',
    ),
  ],
  'camera': [
    path('M3 8a2 2 0 0 1 2-2h2.5L9 3.5h6L16.5 6H19a2 2 0 0 1 2 2v10a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2Z'),
    circle(12, 13, 4),
  ],
  'screenshot': [
    path('M3 7V5a2 2 0 0 1 2-2h2'),
    path('M17 3h2a2 2 0 0 1 2 2v2'),
    path('M21 17v2a2 2 0 0 1-2 2h-2'),
    path('M7 21H5a2 2 0 0 1-2-2v-2'),
    rect(7.5, 8.5, 9, 7, 1),
  ],
  'back': [polyline('15 18, 9 12, 15 6')],
  'close': [line(18, 6, 6, 18), line(6, 6, 18, 18)],
  'down': [line(12, 5, 12, 19), polyline('19 12, 12 19, 5 12')],
  'chevron-down': [polyline('6 9, 12 15, 18 9')],
  'chevron-up': [polyline('18 15, 12 9, 6 15')],
  'chevron-right': [polyline('9 18, 15 12, 9 6')],
  'pin': pinShape,
  'unpin': [...pinShape, line(3, 3, 21, 21)],
  'mute': [
    path('M6.3 8.2A7 7 0 0 0 6 10c0 4.5-1.2 6-2.5 7H17'),
    path('M9 4.8a6 6 0 0 1 9 5.2'),
    path('M18 10c0 1.8.2 3.1.5 4.2'),
    clapper,
    line(1, 1, 23, 23),
  ],
  'unmute': [bell, clapper],
  'archive': [...storageBox, line(10, 12, 14, 12)],
  'unarchive': [...storageBox, line(12, 17.5, 12, 11.5), polyline('9 14, 12 11, 15 14')],
  'reply': [polyline('9 15, 4 10, 9 5'), path('M4 10h10a6 6 0 0 1 6 6v3')],
  'reply-all': [polyline('7 15, 2 10, 7 5'), polyline('12 15, 7 10, 12 5'), path('M7 10h9a6 6 0 0 1 6 6v3')],
  'forward': [polyline('15 15, 20 10, 15 5'), path('M20 10H10a6 6 0 0 0-6 6v3')],
  'code': [polyline('8 6, 2 12, 8 18'), polyline('16 6, 22 12, 16 18')],
  'copy': [rect(9, 9, 12, 12, 2), path('M5.5 15H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h8a2 2 0 0 1 2 2v.5')],
  'seen': [
    path('M2 12c2.4-4.3 5.8-6.5 10-6.5S19.6 7.7 22 12c-2.4 4.3-5.8 6.5-10 6.5S4.4 16.3 2 12Z'),
    circle(12, 12, 3),
  ],
  'delete': [
    line(3, 6, 21, 6),
    path('M5.5 6l.9 13.1a2 2 0 0 0 2 1.9h7.2a2 2 0 0 0 2-1.9L18.5 6'),
    path('M9 6V4a1 1 0 0 1 1-1h4a1 1 0 0 1 1 1v2'),
    line(10, 11, 10, 16.5),
    line(14, 11, 14, 16.5),
  ],
  'chats': [
    path(
      'M12 4c5 0 9 3.4 9 7.8s-4 7.7-9 7.7c-1.3 0-2.5-.2-3.6-.6l-4.9 1.6 1.4-4A7.3 7.3 0 0 1 3 11.8C3 7.4 7 4 12 4Z',
    ),
  ],
  'inbox': envelopeShape,
  'mail-unread': [...envelopeShape, circle(19, 5, 3, true)],
  'mail-open': [
    path('M3 9.5 12 3l9 6.5V19a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2Z'),
    polyline('3.5 10, 12 15.5, 20.5 10'),
  ],
  'news': [
    path('M2.5 10.5v3a1 1 0 0 0 1 1H6l8.5 4.5V5L6 9.5H3.5a1 1 0 0 0-1 1Z'),
    path('M6.5 15l1 5h2.5l-.7-3.4'),
    path('M17.5 9.5a4 4 0 0 1 0 5'),
    path('M20 7a8 8 0 0 1 0 10'),
  ],
  'meet': videoCamera,
  'video': videoCamera,
  'video-off': [...videoCamera, line(2, 2, 22, 22)],
  'nuvra': [path('M12 2c.9 6 4 9.1 10 10-6 .9-9.1 4-10 10-.9-6-4-9.1-10-10 6-.9 9.1-4 10-10Z')],
  'admin': [path('M12 2.5 4 5.5V11c0 5 3.2 8.8 8 10.5 4.8-1.7 8-5.5 8-10.5V5.5Z')],
  'vault': padlock,
  'company': [rect(2, 7, 20, 13, 2), path('M8 7V5a2 2 0 0 1 2-2h4a2 2 0 0 1 2 2v2')],
  'swap': [
    polyline('17 2, 21 6, 17 10'),
    path('M3 11V9a3 3 0 0 1 3-3h15'),
    polyline('7 22, 3 18, 7 14'),
    path('M21 13v2a3 3 0 0 1-3 3H3'),
  ],
  'add-account': [circle(12, 12, 9), line(12, 8, 12, 16), line(8, 12, 16, 12)],
  'invite': [...personInFront, line(19, 8, 19, 14), line(16, 11, 22, 11)],
  'group': [...personInFront, path('M15.5 4.2a4 4 0 0 1 0 7.6'), path('M18 14.4a7 7 0 0 1 4 6.6')],
  'signout': [
    path('M9 21H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h4'),
    polyline('16 17, 21 12, 16 7'),
    line(21, 12, 9, 12),
  ],
  'call': [
    path(
      'M7.2 3H4.5A1.5 1.5 0 0 0 3 4.6 17 17 0 0 0 19.4 21a1.5 1.5 0 0 0 1.6-1.5v-2.7a1.5 1.5 0 0 0-1.2-1.5l-2.7-.6'
      + 'a1.5 1.5 0 0 0-1.5.5l-1.1 1.4a13 13 0 0 1-7.1-7.1l1.4-1.1a1.5 1.5 0 0 0 .5-1.5l-.6-2.7A1.5 1.5 0 0 0 7.2 3Z',
    ),
  ],
  'mic': microphone,
  'mic-off': [...microphone, line(3, 3, 21, 21)],
  'hand': [
    path('M7 13.2V6.5a1.5 1.5 0 0 1 3 0V11'),
    path('M10 10.5V4a1.5 1.5 0 0 1 3 0v6.5'),
    path('M13 10.5V5a1.5 1.5 0 0 1 3 0v6'),
    path('M16 11V8a1.5 1.5 0 0 1 3 0v7a7 7 0 0 1-7 7c-2.6 0-4.3-1-5.6-3.2L3.6 14a1.6 1.6 0 0 1 2.6-1.8l.8 1'),
  ],
  'screen-share': [rect(2, 4, 20, 13, 2), line(8, 21, 16, 21), line(12, 17, 12, 21)],
  'speaker': [
    path('M11 5 6.5 9H3v6h3.5l4.5 4Z'),
    path('M15 9a4.2 4.2 0 0 1 0 6'),
    path('M18 6a8.5 8.5 0 0 1 0 12'),
  ],
  'check': [polyline('20 6, 9 17, 4 12')],
  'check-double': [polyline('14 6, 7 17, 3 13'), polyline('21 6, 14.5 15.5')],
  'check-circle': [circle(12, 12, 10, true), polyline('17 9, 11 15, 8 12')],
  'clock': [circle(12, 12, 9), polyline('12 7, 12 12, 15.5 14')],
  'lock': padlock,
  'star': [polygon(starPoints)],
  'star-filled': [polygon(starPoints, true)],
  'more': [circle(12, 5, 1.6, true), circle(12, 12, 1.6, true), circle(12, 19, 1.6, true)],
  'image': [rect(3, 3, 18, 18, 2), circle(8.5, 8.5, 1.5), polyline('21 15.5, 16 10.5, 5.5 21')],
  'place': [path('M12 22s7.5-6.4 7.5-12a7.5 7.5 0 0 0-15 0c0 5.6 7.5 12 7.5 12Z'), circle(12, 10, 2.8)],
  'download': [
    path('M3 15v4a2 2 0 0 0 2 2h14a2 2 0 0 0 2-2v-4'),
    polyline('7 10, 12 15, 17 10'),
    line(12, 15, 12, 3),
  ],
  'file': page,
  'refresh': [
    path('M20.5 9A9 9 0 0 0 5.3 6L2.5 9'),
    polyline('2.5 4, 2.5 9, 7.5 9'),
    path('M3.5 15a9 9 0 0 0 15.2 3l2.8-3'),
    polyline('21.5 20, 21.5 15, 16.5 15'),
  ],
  'person': [circle(12, 8, 4), path('M4 21a8 8 0 0 1 16 0')],
  'mail': envelopeShape,
  'eye': eye,
  'eye-off': [...eye, line(4, 4, 20, 20)],
  'external': [
    path('M18 13v6a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V8a2 2 0 0 1 2-2h6'),
    polyline('15 3, 21 3, 21 9'),
    line(10, 14, 21, 3),
  ],
  'label': [
    path(
      'M3 4a1 1 0 0 1 1-1h7.6a2 2 0 0 1 1.4.6l7.4 7.4a2 2 0 0 1 0 2.8l-6.6 6.6a2 2 0 0 1-2.8 0L3.6 13'
      + 'a2 2 0 0 1-.6-1.4Z',
    ),
    dot(7, 7),
  ],
  'filter': [polygon('22 3, 2 3, 10 12.5, 10 19, 14 21, 14 12.5')],
  'saved': [path('M19 21l-7-5-7 5V5a2 2 0 0 1 2-2h10a2 2 0 0 1 2 2Z')],
  'thumb-up': [
    rect(2.5, 11, 4.5, 10, 1),
    path('M7 11l4-8a2.5 2.5 0 0 1 2.5 2.5V9h5.2a2 2 0 0 1 2 2.3l-1.2 8a2 2 0 0 1-2 1.7H7'),
  ],
  'thumb-down': [
    rect(2.5, 3, 4.5, 10, 1),
    path('M7 13l4 8a2.5 2.5 0 0 0 2.5-2.5V15h5.2a2 2 0 0 0 2-2.3l-1.2-8a2 2 0 0 0-2-1.7H7'),
  ],
  'grid': [
    rect(3, 3, 7.5, 7.5, 1.5),
    rect(13.5, 3, 7.5, 7.5, 1.5),
    rect(3, 13.5, 7.5, 7.5, 1.5),
    rect(13.5, 13.5, 7.5, 7.5, 1.5),
  ],
  'spotlight': [rect(3, 3, 18, 12, 2), rect(3, 17, 5, 4, 1), rect(9.5, 17, 5, 4, 1), rect(16, 17, 5, 4, 1)],
  'record': [circle(12, 12, 9), circle(12, 12, 4, true)],
  'drive': [
    path('M5.5 5h13L22 12v6a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2v-6Z'),
    line(2, 12, 22, 12),
    dot(6, 16),
    dot(10, 16),
  ],
  'folder': [
    path('M2.5 18V6a2 2 0 0 1 2-2H9l2.5 3h8a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2h-15a2 2 0 0 1-2-2Z'),
  ],
  'artifact': [
    polygon('12 2.5, 2.5 7.5, 12 12.5, 21.5 7.5'),
    polyline('2.5 12, 12 17, 21.5 12'),
    polyline('2.5 16.5, 12 21.5, 21.5 16.5'),
  ],
  'documents': [...page, line(8, 13, 16, 13), line(8, 17, 13, 17)],
  'vouchers': [
    path(
      'M4 21.5V4a1.5 1.5 0 0 1 1.5-1.5h13A1.5 1.5 0 0 1 20 4v17.5l-2.7-2-2.6 2-2.7-2-2.7 2-2.6-2Z',
    ),
    line(8, 7, 16, 7),
    line(8, 11, 16, 11),
    line(8, 15, 12, 15),
  ],
  'pay': [rect(2, 5, 20, 14, 2), line(2, 10, 22, 10), line(6, 15, 9, 15)],
  'calendar': [rect(3, 4, 18, 18, 2), line(16, 2, 16, 6), line(8, 2, 8, 6), line(3, 10, 21, 10)],
  'settings': [
    polygon(
      '9.8 4.9, 10.1 2.3, 13.9 2.3, 14.2 4.9, 15.5 5.5, 17.6 3.8, 20.2 6.4, 18.5 8.5, 19.1 9.8, 21.7 10.1, 21.7 13.9, '
      + '19.1 14.2, 18.5 15.5, 20.2 17.6, 17.6 20.2, 15.5 18.5, 14.2 19.1, 13.9 21.7, 10.1 21.7, 9.8 19.1, 8.5 18.5, 6.4 20.2, 3.8 17.6, 5.5 15.5, 4.9 14.2, 2.3 13.9, 2.3 10.1, 4.9 9.8, 5.5 8.5, 3.8 6.4, 6.4 3.8, 8.5 5.5',
    ),
    circle(12, 12, 3),
  ],
  'appearance': [circle(12, 12, 9), path('M12 3a9 9 0 0 0 0 18Z', true)],
  'info': [circle(12, 12, 10), line(12, 16, 12, 12), dot(12, 8)],
}
