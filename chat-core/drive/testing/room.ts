import { expect } from 'vitest'
import { uploadDriveFile } from '../../api/drive.ts'
import { createWire } from '../../chat/testing/client.ts'
import { eventually, type Office } from '../../chat/testing/office.ts'
import { createNoticeStore } from '../../notices/notices.ts'
import { createDriveStore } from '../driveStore.ts'
import { createDriveSortStore } from '../sorting.ts'
import { createDriveSupportStore } from '../support.ts'
import { createDriveUserNames } from '../userNames.ts'
import { createDriveViewsStore } from '../views.ts'

/** Somebody with the list of a room open, and all the stores of Files that others build on. */
export async function openRoom(office: Office, email: string, name = 'Mine filer') {
  const wire = createWire(office.workspace, email)
  const chat = await office.signIn(email, { fetch: wire.fetch })
  const notices = createNoticeStore()
  const drive = createDriveStore(chat, { driveSort: createDriveSortStore(), notices })
  const driveUserNames = createDriveUserNames(chat)
  const driveViews = createDriveViewsStore(chat, { drive, driveUserNames })
  const driveSupport = createDriveSupportStore(chat)
  await drive.getState().refreshSpaces()
  const space = drive.getState().spaces.find(one => one.name === name)!
  drive.getState().selectSpace(space.space_id)
  await eventually(() => expect(drive.getState()).toMatchObject({ loading: false, loaded: true }))
  const { client } = chat.getState()
  const add = (title: string, text = title, type = 'text/plain') =>
    uploadDriveFile(client, space.space_id, { blob: new Blob([text], { type }), name: title, type })
  const titles = () => drive.getState().files.map(file => file.title)
  return { add, chat, client, drive, driveSupport, driveUserNames, driveViews, notices, space, titles, wire }
}
