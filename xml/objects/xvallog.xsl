<?xml version="1.0" encoding="UTF-8"?>
<!-- Shows the XML run log of a map (MAP_log.xml) as a page: first the cards that failed, each with what is wrong and where.
     The log names this file, so that a browser finds it. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
<xsl:output method="html" encoding="UTF-8" doctype-system="about:legacy-compat"/>

<!-- 2: parts with errors were left out. -->
<xsl:variable name="failed" select="/XMLRunLog/Card[ReturnCode &lt; 0 or ReturnCode = 2]"/>

<xsl:template match="/XMLRunLog">
  <html lang="en">
    <head>
      <title>XML run log</title>
      <meta name="viewport" content="width=device-width"/>
      <style>
        body { font: 16px/1.5 system-ui, sans-serif; max-width: 60em; margin: 2em auto; padding: 0 1em; color: #222 }
        h1 { font-size: 1.5em } h2 { font-size: 1.15em; margin: 0 }
        section { border-left: 5px solid #2a7d4f; background: #f6f7f8; padding: .8em 1.2em; margin: 1.2em 0 }
        section.failed { border-color: #b3261e }
        .source { color: #666; margin: 0 0 .6em; overflow-wrap: anywhere }
        .fault { margin: .4em 0; overflow-wrap: anywhere } .place { font-weight: 600; margin-right: .6em }
        .first { font-size: 1.15em }
        details { margin-top: .6em } summary { cursor: pointer; color: #555 }
        table { border-collapse: collapse; font-size: .9em; margin: .6em 0 }
        th, td { text-align: left; padding: .15em 1em .15em 0; border-bottom: 1px solid #ddd }
        td.number, th.number { text-align: right }
        ol { font-size: .9em; color: #444 }
        @media (prefers-color-scheme: dark) {
          body { background: #1b1c1e; color: #ddd } section { background: #26282b }
          .source, summary, ol { color: #aaa } th, td { border-color: #444 }
        }
      </style>
    </head>
    <body>
      <h1>
        <xsl:choose>
          <xsl:when test="$failed">
            <xsl:value-of select="concat(count($failed), ' of ', count(Card), ' XML cards have errors')"/>
          </xsl:when>
          <xsl:otherwise>All XML cards are valid</xsl:otherwise>
        </xsl:choose>
      </h1>
      <xsl:if test="@timeStamp"><p class="source"><xsl:value-of select="@timeStamp"/></p></xsl:if>
      <xsl:apply-templates select="$failed"/>
      <xsl:apply-templates select="Card[not(ReturnCode &lt; 0 or ReturnCode = 2)]"/>
    </body>
  </html>
</xsl:template>

<xsl:template match="Card">
  <section>
    <xsl:if test="ReturnCode &lt; 0 or ReturnCode = 2"><xsl:attribute name="class">failed</xsl:attribute></xsl:if>
    <h2><xsl:value-of select="@Name"/></h2>
    <p class="source">
      <xsl:value-of select="concat(InputName, ', ', InputName/@size, InputName/@Size, ' bytes')"/>
    </p>
    <xsl:if test="normalize-space(DetailedStatusMessage) = ''">
      <p class="fault"><xsl:value-of select="StatusMessage"/></p>
    </xsl:if>
    <xsl:call-template name="faults">
      <xsl:with-param name="text" select="DetailedStatusMessage"/>
    </xsl:call-template>
    <xsl:if test="TypeEntry">
      <details>
        <summary><xsl:value-of select="concat('What was found: ', count(TypeEntry), ' objects')"/></summary>
        <table>
          <tr>
            <th>Name</th><th>Kind</th><th class="number">Begins at byte</th><th class="number">Bytes</th>
            <th class="number">Level</th>
          </tr>
          <xsl:for-each select="TypeEntry">
            <tr>
              <td><xsl:value-of select="TypeName"/></td>
              <td><xsl:value-of select="DocumentType"/></td>
              <td class="number"><xsl:value-of select="LogicalOffset"/></td>
              <td class="number"><xsl:value-of select="Length"/></td>
              <td class="number"><xsl:value-of select="Level"/></td>
            </tr>
          </xsl:for-each>
        </table>
      </details>
    </xsl:if>
    <xsl:if test="comment()">
      <details>
        <summary>How it was looked for</summary>
        <ol><xsl:for-each select="comment()"><li><xsl:value-of select="."/></li></xsl:for-each></ol>
      </details>
    </xsl:if>
  </section>
</xsl:template>

<!-- The messages of a card stand one behind the other, with an empty line between them; each begins with a line about its
     kind. What the parser says has its place in brackets: [line: 5 column: 37]. -->
<xsl:template name="faults">
  <xsl:param name="text"/>
  <xsl:param name="isFirst" select="true()"/>
  <xsl:variable name="end" select="'&#10;&#10;'"/>
  <xsl:variable name="one" select="substring-before(concat($text, $end), $end)"/>
  <xsl:variable name="fault" select="substring-after($one, '&quot;&#10;')"/>
  <xsl:if test="$fault != ''">
    <p class="fault">
      <xsl:if test="$isFirst"><xsl:attribute name="class">fault first</xsl:attribute></xsl:if>
      <xsl:choose>
        <xsl:when test="contains($fault, '[line: ')">
          <xsl:variable name="place" select="substring-before(substring-after($fault, '[line: '), ']')"/>
          <span class="place">
            <xsl:value-of select="concat('Line ', substring-before($place, ' column: '), ', column ',
                                         substring-after($place, ' column: '))"/>
          </span>
          <xsl:value-of select="substring-after($fault, '] ')"/>
        </xsl:when>
        <xsl:otherwise><xsl:value-of select="$fault"/></xsl:otherwise>
      </xsl:choose>
    </p>
  </xsl:if>
  <xsl:if test="contains($text, $end)">
    <xsl:call-template name="faults">
      <xsl:with-param name="text" select="substring-after($text, $end)"/>
      <xsl:with-param name="isFirst" select="$isFirst and $fault = ''"/>
    </xsl:call-template>
  </xsl:if>
</xsl:template>

</xsl:stylesheet>
