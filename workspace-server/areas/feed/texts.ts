/** What the example people post, the newest first: author, topics and text. */

export const HAULIER_NEWS = `
Tariq | Veier | Fv. 661 er stengt ved tunnelen til kl. 14. Kjør om Digernes.
Sofie | Ros | Kafé Måken ringte bare for å si at sjåføren i går var den hyggeligste de har møtt. Takk, Lina!
Bjørn | Biler | Bil 12 er tilbake fra service med nye bremser. Bil 7 står til torsdag.
Nora | Vakter | Ønsker for vaktene i neste måned må være inne på fredag.
Kjell | Veier | Mye vind på brua i natt. Åpen, men ta det rolig med tomme hengere.
Tariq | Sikkerhet | Husk refleksvest på terminalen, også når du bare skal hente en følgeseddel.
Lina |  | Noen har glemt en grønn termos i bil 9. Den står på pauserommet.
Amund | Veier | Ferga fra Solavågen går med én båt i dag. Regn med en halvtime ekstra.
Marte | Kunder | Solbakken Bakeri vil ha leveringen før kl. 06 fra mandag.
Ingrid | Ros | Ingen skader på gods denne uka. Det har ikke skjedd siden i fjor sommer. Sterkt jobbet!
Bjørn | Biler | Vinterdekkene er kommet. Jeg tar bilene i rekkefølge og legger liste i porten.
Sofie | Kunder | Fjellstua har fått ny port. Koden står på turlista.
Tariq | Vakter | Vi mangler en sjåfør lørdag formiddag. Hvem kan?
Nora | Lønn | Overtiden fra forrige måned kommer med på neste lønn.
Kjell | Veier | Nattåpent i Ellingsøytunnelen igjen, kolonnekjøring kl. 23 til 05.
Lina | Ros | Takk for hjelpen med lemmen i regnet i går, Amund!
Bjørn | Biler | Den nye elektriske varebilen er her. Prøvetur for alle kl. 15.
Amund |  | Pauserommet har fått ny kaffetrakter. Den gamle får et nytt liv i verkstedet.
Tariq | Sikkerhet | Løse jekketraller på rampa er ikke greit. Sett dem i båsen.
Marte | Kunder | Tre nye kunder i Molde fra neste uke. Turene er lagt inn.
Sofie | Kunder | Kafé Måken er stengt til torsdag. Ta med varene tilbake.
Kjell | Veier | Glatt i svingene ned mot Vestnes i morges.
Nora | Vakter | Vaktplanen for neste måned ligger klar. Bytt med hverandre og si fra til meg.
Ingrid | Nytt fra ledelsen | Vi har fornyet avtalen med Solbakken Bakeri i to år til.
Bjørn | Biler | Varsellampe på bil 4 er bare føleren. Den kan kjøres.
Lina | Veier | E39 har lysregulering ved Ørskog hele uka.
Tariq |  | Nøkkelskapet har fått ny kode. Spør meg, ikke skriv den her.
Amund | Sikkerhet | Brannslukkeren i bil 3 er byttet.
Sofie | Ros | Fem stjerner fra hotellet på Stranda, for tredje gang på rad.
Marte | Kunder | Husk å ta bilde når ingen er til stede ved levering.
Nora | Lønn | Kjørebøkene må være levert før den femte.
Kjell | Veier | Steinsprang ved Stordal er ryddet. Begge felt åpne.
Bjørn | Biler | Vaskehallen er ledig igjen etter kl. 12.
Tariq | Vakter | Takk til Amund som tar nattevakta på kort varsel.
Lina |  | Fotball på tirsdag kl. 18. Vi mangler en keeper.
Ingrid | Nytt fra ledelsen | Regnskapet for kvartalet er ferdig, og det ser bra ut.
Sofie | Kunder | Rampa til Fjellstua er for lav for de store bilene. Bruk bil 5 eller 9.
Amund | Veier | Kø inn mot sentrum fra kl. 07.30. Start ti minutter før.
Marte | Kunder | Returkassene fra bakeriet skal stables åpne.
Bjørn | Biler | Oljeskift på bil 2 og 6 i morgen tidlig.
Nora | Vakter | Ferielista for sommeren er åpen.
Tariq | Sikkerhet | Kurs i sikring av last torsdag kl. 16. Pizza til alle som kommer.
Kjell | Veier | Rasteplassen på Skorgenes er stengt til helga.
Lina | Ros | Gratulerer med 20 år bak rattet, Kjell!
Sofie | Kunder | Ny kontaktperson hos hotellet. Nummeret ligger på turlista.
Amund |  | Fant et par hansker på terminalen. De ligger i resepsjonen.
Bjørn | Biler | Bil 11 trekker litt til høyre. Den kommer inn på onsdag.
Marte | Kunder | Kundene i Vestnes får varene i motsatt rekkefølge fra i dag.
Tariq | Veier | Snø i høyden i natt. Kjettinger ligger i alle bilene.
Nora | Lønn | Den som mangler en lønnsslipp, sier fra til meg.
Ingrid | Nytt fra ledelsen | Velkommen til Sofie, som begynner på kundeservice i dag!
Kjell | Sikkerhet | Speilet ved utkjørselen er rettet opp.
Lina | Veier | Nye fartsgrenser forbi skolen på Moa.
Amund | Biler | Varmen i bil 8 virker igjen. Hurra.
Sofie | Kunder | To paller til Molde ble byttet om i går. Sjekk etikettene en gang ekstra.
Bjørn | Biler | Dekktrykket måles på fredager fra nå av.
Marte |  | Kake på pauserommet fra bakeriet. Først til mølla.
Tariq | Vakter | Rolig natt, alle turer levert i tide.
Nora | Vakter | Husk å stemple ut når du slutter.
Kjell | Veier | Bra føre hele veien til Åndalsnes.
`

/**
 * Has the same line form as the list above, and position decides the age: each line is 19 days
 * older than the one before, so the eighteenth is 343 days and 2 hours old. A new line ages all
 * that follow and shifts which posts get reactions. The small sample takes only the first three. A
 * text must not contain a bar between blanks, since what follows it would be lost, and a line
 * without topics needs two blanks between its bars. Topics that differ only in capitals, such as
 * 'vakter' here and 'Vakter' among the special posts, count as one.
 */
export const BAKERY_NEWS = `
Jonas | Produksjon | Ovn 3 har fått ny føler og holder temperaturen igjen.
Ingrid | ros | Vi ble nummer to i kåringen av byens beste kanelbolle!
Hanne | lønn | Feriepengene kommer med lønna i juni.
Åse | Butikk | Ny kortterminal i butikken. Den gamle ligger i skuffen i tilfelle.
Silje | Produksjon | Surdeigen fyller fem år. Den heter fortsatt Bjarne.
Ragnhild | Råvarer | Vi går over til økologisk rugmel fra en mølle på Toten.
Piotr | Produksjon | Rundstykkene har fått ny form. Smak og si hva du mener.
Daniel | Butikk | 312 kunder på lørdag. Ny rekord!
Ingrid | Nytt fra ledelsen | Velkommen til Emil, som er lærling hos oss de neste to årene.
Anders | Nye kaker | Påskekakene er klare for bestilling.
Jonas | HMS | Nye hansker til ovnene henger ved døra.
Åse | vakter | Takk til alle som stilte opp da strømmen gikk.
Hanne | lønn | Reiseregninger leveres nå på telefonen.
Ragnhild | Råvarer | Smøret blir dyrere fra neste måned. Vis måtehold med prøvesmakingen.
Silje | Sosialt | Turen til Sukkertoppen ble våt og fin.
Ingrid | Nytt fra ledelsen | Fjordfrakt kjører for oss i to år til.
Piotr | Produksjon | Nattskiftet begynner en halvtime før i desember.
Daniel | Butikk | Noen har glemt en paraply. Den er gul.
`
