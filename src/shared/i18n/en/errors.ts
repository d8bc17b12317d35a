export const errorsEn = {
  backendMessageNotSent: 'The local assistant could not start. This message was not sent; check the logs and retry.',
  backendMissingComponents:
    'Required components are missing from this local environment. View the log or confirm a repair installation.',
  backendCheckingComponents:
    'The local assistant could not start. Checking required components; no automatic reinstall or message send will occur.',
  backendStartupFailed:
    'The local assistant could not start. Missing components have not been confirmed; check the log and retry.',
  backendOpenLog: 'Show local log',
  ruinedStore: {
    title: 'The file with the conversations is damaged',
    text: 'The engine can’t start with it. Import a backup, or move state.db out of its folder to begin without the old conversations.',
    show: 'Show the file',
  },
  installBroken: 'Quorvel is installed but appears to be broken. Try reinstalling to fix it.',
  verifyFailed:
    "Quorvel is installed, but a health check didn't complete. The app should still work — reinstall if you run into issues.",
  verifyReinstall: 'Reinstall',
  verifyDismiss: 'Dismiss',
  connectionLost: 'The connection was lost. Quorvel is checking whether the message arrived, and how the task ended.',
  endUnheard: 'The connection was lost, and how the task ended is unknown.',
  cameBack: 'A message didn’t reach the agent. It is back in the text field.',
  notSent: 'The connection to the chat was lost. This message was not sent.',
  notSentInTime: 'The engine didn’t answer in time, so this message was not sent. Check the connection and try again.',
  notResumed: 'This chat could not be connected again. The message was not sent; please retry.',
  conversationMissing: 'The earlier chat was not found. This message was not sent; please retry.',
  otherEngine:
    'This chat belongs to the engine that was connected before, so the message was not sent. To go on with it, connect to that engine again; or start a new chat here.',
  chatLost: 'The engine no longer has this conversation. It may have been deleted elsewhere.',
  otherEngineChat:
    'This chat belongs to the engine that was connected before. To go on with it, connect to that engine again.',
  folderUnavailable:
    'The chosen folder can’t be used right now, so this message was not sent. Choose a folder again, or send without one.',
  modelNotReady: 'The model is not ready yet, so this message was not sent. Try again in a moment.',
  modelFailed:
    'Something is wrong with the model’s connection, and it is unknown whether this message arrived. Check the chat before you try again.',
  otherModelConnected:
    'Another model than the chosen one is connected, so this message was not sent. Choose the model again and retry.',
  otherModelAnswered:
    'Another model is connected, and it is unknown whether this message arrived. Check the chat before you try again.',
  otherModelInChat:
    'This chat runs on another model than the chosen one, so this message was not sent. Choose the model again and retry.',
  modelNotKept:
    'This chat’s model could not be saved, so the message was not sent. Send it again when this computer can store data.',
  boxUnreachable:
    'Your organization’s appliance can’t be reached. Check the network, or press “Find” in the appliance’s settings, then send the message again.',
  diskFull: 'The disk is full, so nothing more can be stored. Free some space, then send the message again.',
  modelNotChosen: 'This chat has no model yet, so the message was not sent. Choose a model, then send it.',
  switching:
    'An update, a change of account or new settings are under way, so this message was not sent. Send it again in a moment.',
  imagesUnconfirmed:
    'It could not be confirmed that the model takes images, so this message was not sent. Try again in a moment.',
  modelNameUnusable:
    'The name of this model or provider can’t be used, so the message was not sent. Choose another model and retry.',
  sendFailed: 'Sending failed. Please retry.',
  stillWorking: 'The agent is still busy with your last message. Send this one in a moment.',
  relayUnconfirmed:
    'The model service couldn’t confirm your account, so this message was not sent. Check the network and that you are signed in, then send it again.',
  signedOut: 'You are not signed in, so this message was not sent. Sign in, then send it again.',
  accountSignedOut:
    'The account of this workspace is signed out, so this message was not sent. Sign in, then send it again.',
  keyConflict:
    'This model’s key conflicts with the credit of your account. Edit the model under Management → Providers → Models, and save its key again.',
  payloadTooLarge:
    'The request was too large to send. This is not the limit of the context; the usage shown may still be that of the last request that went through. Use smaller images, or read long tool output in parts, and retry. The chat is kept.',
  balanceExhausted: 'Your balance is used up, so this message got no answer. Top up to go on.',
  balanceExhaustedThere:
    'Your balance with the model’s provider is used up, so this message got no answer. Top up there, or choose another model.',
  task: {
    advised: '{{advice}} ({{reason}})',
    balanceExhausted: 'Your balance is used up. Top up, then run the task again.',
    balanceExhaustedThere:
      'Your balance with the model’s provider is used up. Top up there or choose another model, then run the task again.',
    boxUnreachable:
      'Your organization’s appliance can’t be reached. Check the network, or press “Find” in the appliance’s settings, then run the task again.',
    diskFull: 'The disk is full, so nothing more can be stored. Free some space, then run the task again.',
    length: 'The task became longer than the model can read. Ask for less at a time, or choose another model.',
    limit: 'The provider takes no more requests for now. Wait a moment, then run the task again.',
    unreachable:
      'The model can’t be reached. Check the network, then run the task again. If your own server has moved, correct its address under Providers; a scheduled task then also needs “Use current model”.',
    server: 'The provider has trouble of its own. Run the task again later, or choose another model.',
  },
  dailyLimit: 'Today’s free credit is used up. It is back at 00:00 (Beijing time).',
  gatewayRefused:
    'The gateway on this computer refused the local key API_SERVER_KEY. Your account and your model provider have nothing to do with it. Generate a new key under Management → Gateway.',
  relayRefused:
    'The model service refused your sign-in. Quorvel’s own models need no key of yours: sign in again, or wait a moment if you have just topped up.',
  relayDenied: 'Quorvel’s model service refused this request: {{reason}}',
  relayTokenEnded:
    'The model service no longer accepts this computer’s sign-in. Quorvel is fetching a new one; you need no key.',
  toppedUp: 'This message got no answer. Your balance is ¥{{amount}} now: you can send it again.',
  wasUsedUp: 'Your balance was used up at the time, so this message got no answer.',
  relayTokenReplaced: 'Quorvel had to renew its sign-in at the model service. Send your message again.',
  relayTokenSilent:
    'The model service no longer accepts this computer’s sign-in, and a new one couldn’t be fetched: the account service doesn’t answer. Check the network, then send your message again.',
  receiptUnknown:
    'It is unknown whether this message arrived. Its text is kept; look at the chat first, so that you don’t send it twice.',
  receiptUnknownMark: ' (may have arrived; not sent again)',
};
