/**
 * Holds the English wording of the scenarios, keyed by the slugs that `scenario` in the catalogue
 * accepts. The catalogue adds the category label to each entry, so a new slug also needs its
 * Chinese counterpart and a line in the catalogue to appear. `homeTitle` and `short` serve the
 * starters, `title`, `desc` and `short` the list, and the dialog shows the rest. `draft` is the
 * instruction the editor starts with until the user changes it. The search covers each of these
 * texts, so rewording can change what a query finds: 'Infinity' leads to 'data-script' only
 * through its draft.
 */
export const TEXTS_EN = {
  'sales-review': {
    homeTitle: 'Sales review',
    title: 'Does the monthly sales review take you half a day? I’ll draft it from your CSV.',
    desc: 'Hand over the sales file and the periods to compare. I check the data first, then work out what changed. You get the figures and a report you can edit.',
    needs:
      'A sales CSV, the periods to compare, and how you define each metric, such as whether refunds and tax count.',
    output:
      'Data checks, monthly changes, ratios, a list of anomalies and a report draft. Check the figures before you pass them on.',
    short: 'Checks, changes and a report draft',
    draft:
      'I will provide a sales CSV. Before you start, confirm with me which periods to compare and how each metric is defined. Don’t change the input file. Check for missing, duplicate and implausible rows first, and say how you treated them. Then give me the monthly changes, each ratio with its numerator and denominator, a list of anomalies and a short report draft. Keep what the data shows apart from what you infer. Don’t invent causes or figures, and mark whatever the file doesn’t state.',
    boundary:
      'The result is a draft for you to verify, not an audited report. Your file stays unchanged. The assistant needs tools to read it and to calculate.',
  },
  'email-actions': {
    homeTitle: 'Email action items',
    title: 'Tasks buried in long emails? I’ll list who has to do what by when.',
    desc: 'Paste the emails. I merge duplicate requests and follow each deadline to its last change. You get one list, with the passage behind every item.',
    needs:
      'The text of the emails with senders and dates, and the date and time zone that words like “tomorrow” refer to.',
    output:
      'Short summaries, action items with owners, final deadlines and quotes, and open questions. Confirm them with the people named.',
    short: 'Owners, deadlines and open questions',
    draft:
      'I will paste the text of some emails. First confirm the reference date and time zone with me. Work only from what I paste: don’t access my mailbox, set reminders or send messages. Summarize each thread and merge requests that ask for the same thing. Then list every action item with its owner, its final deadline and the passage that supports it. Don’t guess owners or dates; write “not stated” instead. Keep your inferences apart from what was written, and end with the open questions.',
    boundary:
      'The result is a list for you to verify. No mailbox is opened, and no reminder, reply or board task is made. Remove anything confidential before you paste.',
  },
  'meeting-minutes': {
    homeTitle: 'Meeting minutes',
    title: 'Notes all over the place? I’ll turn them into minutes.',
    desc: 'Paste your notes or a transcript. I separate what was decided from what was only discussed. You get the decisions, a table of actions and what is still open.',
    needs: 'Your notes or a transcript, the date of the meeting and who took part.',
    output:
      'Decisions, a table of action items and open questions. Have the participants confirm them before you circulate the minutes.',
    short: 'Decisions, actions and what is open',
    draft:
      'I will paste my meeting notes. Ask me for the date and the participants if they are missing. Use no tools, and work only from the notes. Write minutes in three parts: the decisions; a table of action items with task, owner, final deadline, status and supporting passage; and the open questions. Where a date was moved, the last explicit rescheduling counts. Don’t guess owners or deadlines, and don’t turn a suggestion into a decision. Label your inferences, and mark gaps as “not stated”.',
    boundary:
      'The minutes are a draft for you to verify, and only as complete as your notes. Nobody is notified, and no reminder or board task is made.',
  },
  'public-research': {
    homeTitle: 'Public-source research',
    title: 'Need facts you can stand behind? I’ll research them from public sources.',
    desc: 'Ask your question. I look for official and first-hand sources and compare them. Facts, inferences and disagreements come back apart, each with its link.',
    needs: 'Your question, the region and period it concerns, and what you will use the answer for.',
    output:
      'A short answer and the findings behind it, with links and access dates. Open the key sources yourself before you rely on them.',
    short: 'Facts with links and access dates',
    draft:
      'I will give you a question to research. First confirm its scope, region and period with me, and check that you can reach the web; if you can’t, say so and stop. Use public sources only, official and first-hand ones where possible. Don’t sign in anywhere, read my private files or cite anything you haven’t opened. Begin with a short answer. Then list facts, your inferences, disagreements between sources and unconfirmed points separately, with a link and an access date for each source.',
    boundary:
      'The result is a starting point for you to verify, not professional advice. It needs a network connection and research tools, and leaves out whatever lies behind a login.',
  },
  'data-script': {
    homeTitle: 'Data helper script',
    title: 'The same spreadsheet chore every week? I’ll write a script for it.',
    desc: 'Describe the steps you repeat. I write a script and test it on made-up data before it touches yours. You get the script, the test results and instructions.',
    needs: 'The steps you repeat, the columns of your files, the result you expect, and a folder for testing.',
    output:
      'A reusable script, a synthetic sample, the results of its test run and instructions. Review them before you use real data.',
    short: 'A script, a test run and instructions',
    draft:
      'I will describe a data task that I repeat. First confirm the columns, the rules, the expected result and a separate test directory. Write a reusable script and run it there on a synthetic sample. Treat inputs as read-only, overwrite nothing and install no dependencies. The script must reject monetary values that are NaN or Infinity. Give me the script, the actual test results and instructions, and mark your assumptions and whatever you didn’t test. Use my real data only after I confirm that separately.',
    boundary:
      'A test on made-up data doesn’t prove that every real file will work, and nothing is scheduled to run by itself. The assistant needs tools to write files and run code.',
  },
  'file-naming-plan': {
    homeTitle: 'File naming plan',
    title: 'Files called “final_v7_new”? I’ll plan better names.',
    desc: 'Paste the list of names. I group the files and propose rules that are easy to keep. You get a new name for each file, and I rename nothing.',
    needs: 'A list of file names, what the files are for, and any naming rules your team already has.',
    output:
      'Categories, naming rules, a table of old and new names, conflicts and open questions. Review it before you rename anything.',
    short: 'Rules, a name list and conflicts',
    draft:
      'I will paste a list of file names. First ask what the files are for and whether I have naming rules already. Work only from the list: use no tools, don’t access my file system, and don’t rename or delete anything. Propose categories and naming rules, then a table that maps each old name to a new one and keeps its extension. Point out names that would collide. Don’t invent dates, versions or contents; mark what you inferred and what the names don’t state, and end with the open questions.',
    boundary:
      'This is a plan, and no file is touched. It rests on the names alone, so it can’t tell which files have the same content. Make a backup before you apply it.',
  },
};
