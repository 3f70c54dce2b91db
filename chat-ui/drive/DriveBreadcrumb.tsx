/*
 * Draws the path kept in the drive store as a row of places to press, with the room in front, and
 * sends each press back to the store as a position in that path.
 */
import { Fragment } from 'react'
import { selectedSpace } from '../../chat-core/drive/state.ts'
import { Icon } from '../icons/index.ts'
import { Pressable, ScrollArea, Text } from '../kit/index.ts'
import { useDrive, useStores } from '../stores.tsx'
import styles from './drive.module.css'

/** The way from the room to the folder shown. Every place on it can be pressed. */
export function DriveBreadcrumb() {
  const { drive } = useStores()
  const room = useDrive(state => selectedSpace(state)?.name)
  const path = useDrive(state => state.path)
  // The room comes before the folders, so a crumb's index is one higher than its index in `path`.
  // For the path A, B, pressing A is index 1 and calls `goUp(0)`; the room calls `goUp(-1)`.
  const crumbs = [
    { id: '', name: room ?? 'Filer', label: `Til roten av ${room ?? 'rommet'}` },
    ...path.map(({ folder_id: id, name }) => ({ id, name, label: name })),
  ]
  return (
    <nav aria-label="Mappesti">
      <ScrollArea horizontal className={styles.crumbs}>
        {crumbs.map(({ id, name, label }, index) => {
          // In the root this is the room itself, being the only crumb.
          const isHere = index === crumbs.length - 1
          return (
            <Fragment key={id}>
              {index > 0 && <Icon name="chevron-right" size={14} />}
              <Pressable
                className={styles.crumb}
                aria-label={label}
                aria-current={isHere ? 'page' : undefined}
                onPress={() => drive.getState().goUp(index - 1)}
              >
                <Text lines={1}>{name}</Text>
              </Pressable>
            </Fragment>
          )
        })}
      </ScrollArea>
    </nav>
  )
}
